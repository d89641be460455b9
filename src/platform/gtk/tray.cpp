#include <libayatana-appindicator/app-indicator.h>

#include "base/files.h"
#include "platform/gtk/menus.h"

namespace pelora::platform::gtk {

namespace {

// The desktop's tray reads icons from files.
Result<fs::path> writeIcon(const TraySpec& spec) {
  auto folder = fs::path(::g_get_user_runtime_dir()) / ::g_get_prgname();
  TRY(files::makeFolders(folder));
  auto file = folder / (spec.id + ".png");
  TRY(files::replace(file, spec.iconPNG));
  return file;
}

}  // namespace

Result<> Menus::addTray(TraySpec spec) {
  trayMenu_ = spec.menu;
  for (auto& menu : attached_) refill(menu);
  auto icon = TRY_IN("tray icon", writeIcon(spec));
  auto* indicator = ::app_indicator_new(spec.id.c_str(), icon.c_str(), APP_INDICATOR_CATEGORY_APPLICATION_STATUS);
  auto* menu = ::gtk_menu_new();
  fill(GTK_MENU_SHELL(menu), spec.menu, {});
  ::app_indicator_set_title(indicator, spec.tooltip.c_str());
  ::app_indicator_set_menu(indicator, GTK_MENU(menu));
  ::app_indicator_set_status(indicator, APP_INDICATOR_STATUS_ACTIVE);
  return {};
}

}  // namespace pelora::platform::gtk

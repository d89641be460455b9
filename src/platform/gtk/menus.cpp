#include "platform/gtk/menus.h"

#include <algorithm>

#include "platform/gtk/accelerators.h"
#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

// What the standard entries are called and do where the program doesn't say otherwise.
struct Standard {
  Role role;
  const char *label, *accelerator, *editing;  // editing: the page's own command
};
constexpr Standard standards[] = {
    {Role::quit, "Quit", "CmdOrCtrl+Q", nullptr},
    {Role::undo, "Undo", "CmdOrCtrl+Z", WEBKIT_EDITING_COMMAND_UNDO},
    {Role::redo, "Redo", "CmdOrCtrl+Shift+Z", WEBKIT_EDITING_COMMAND_REDO},
    {Role::cut, "Cut", "CmdOrCtrl+X", WEBKIT_EDITING_COMMAND_CUT},
    {Role::copy, "Copy", "CmdOrCtrl+C", WEBKIT_EDITING_COMMAND_COPY},
    {Role::paste, "Paste", "CmdOrCtrl+V", WEBKIT_EDITING_COMMAND_PASTE},
    {Role::selectAll, "Select All", "CmdOrCtrl+A", WEBKIT_EDITING_COMMAND_SELECT_ALL},
    {Role::fullscreen, "Full Screen", "F11", nullptr},
    {Role::minimize, "Minimize", "", nullptr},
    {Role::closeWindow, "Close Window", "CmdOrCtrl+W", nullptr},
    {Role::about, "About", "", nullptr},
};

const Standard& standardOf(Role role) {
  return *std::find_if(std::begin(standards), std::end(standards), [&](const auto& one) { return one.role == role; });
}

void toggleFullscreen(GtkWindow* frame) {
  auto state = ::gdk_window_get_state(::gtk_widget_get_window(GTK_WIDGET(frame)));
  state& GDK_WINDOW_STATE_FULLSCREEN ? ::gtk_window_unfullscreen(frame) : ::gtk_window_fullscreen(frame);
}

void showAbout(GtkWindow* frame, const AboutInfo& about) {
  auto given = [](const std::string& text) { return text.empty() ? nullptr : text.c_str(); };
  ::gtk_show_about_dialog(frame, "program-name", given(about.name), "version", given(about.version), "copyright",
                          given(about.copyright), "website", given(about.website), nullptr);
}

}  // namespace

Result<> Menus::setAppMenu(std::vector<MenuEntry> entries) {
  appMenu_ = std::move(entries);
  for (const auto& bar : bars_) {
    ::gtk_container_foreach(
        GTK_CONTAINER(bar.widget), [](GtkWidget* item, gpointer) { ::gtk_widget_destroy(item); }, nullptr);
    fill(GTK_MENU_SHELL(bar.widget), appMenu_, bar.target);
  }
  return {};
}

GtkWidget* Menus::newBar(GtkWindow* frame, WebKitWebView* page) {
  auto* accelerators = ::gtk_accel_group_new();
  ::gtk_window_add_accel_group(frame, accelerators);
  ::g_object_unref(accelerators);  // the window keeps it
  Bar bar{::gtk_menu_bar_new(), {frame, page, accelerators}};
  fill(GTK_MENU_SHELL(bar.widget), appMenu_, bar.target);
  bars_.push_back(bar);
  connect<void(GtkWidget*)>(bar.widget, "destroy", [this](GtkWidget* widget) {
    std::erase_if(bars_, [&](const Bar& bar) { return bar.widget == widget; });
  });
  return bar.widget;
}

void Menus::fill(GtkMenuShell* menu, const std::vector<MenuEntry>& entries, const Target& target) {
  for (const auto& entry : entries) ::gtk_menu_shell_append(menu, newItem(entry, target));
  ::gtk_widget_show_all(GTK_WIDGET(menu));
}

GtkWidget* Menus::newItem(const MenuEntry& entry, const Target& target) {
  if (entry.kind == MenuEntry::separator) return ::gtk_separator_menu_item_new();
  if (entry.kind == MenuEntry::submenu) {
    auto* item = ::gtk_menu_item_new_with_mnemonic(("_" + entry.label).c_str());
    auto* menu = ::gtk_menu_new();
    fill(GTK_MENU_SHELL(menu), entry.entries, target);
    ::gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), menu);
    return item;
  }

  auto label = entry.label, accelerator = entry.accelerator;
  if (entry.kind == MenuEntry::standard) {
    const auto& standard = standardOf(entry.role);
    if (label.empty()) label = standard.label;
    if (accelerator.empty()) accelerator = standard.accelerator;
  }
  auto* item = ::gtk_menu_item_new_with_label(label.c_str());
  connect<void(GtkWidget*)>(item, "activate", [this, entry, target](GtkWidget*) { perform(entry, target); });
  guint key = 0;
  GdkModifierType modifiers{};
  ::gtk_accelerator_parse(toGTKAccelerator(accelerator).c_str(), &key, &modifiers);
  if (key != 0 && target.accelerators)
    ::gtk_widget_add_accelerator(item, "activate", target.accelerators, key, modifiers, GTK_ACCEL_VISIBLE);
  return item;
}

void Menus::perform(const MenuEntry& entry, const Target& target) {
  if (entry.kind == MenuEntry::standard) return performStandard(entry, target);
  if (onAction_) onAction_(entry.id);
}

void Menus::performStandard(const MenuEntry& entry, const Target& target) {
  if (entry.role == Role::quit) return loop_.requestExit(0);
  if (entry.role == Role::about) return showAbout(target.frame, entry.about);
  if (!target.frame) return;
  if (auto* editing = standardOf(entry.role).editing)
    return ::webkit_web_view_execute_editing_command(target.page, editing);
  if (entry.role == Role::fullscreen) return toggleFullscreen(target.frame);
  if (entry.role == Role::minimize) return ::gtk_window_iconify(target.frame);
  if (entry.role == Role::closeWindow) return ::gtk_window_close(target.frame);
}

}  // namespace pelora::platform::gtk

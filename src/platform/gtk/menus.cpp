#include "platform/gtk/menus.h"

#include <algorithm>

#include "base/text.h"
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

std::string labelOf(const MenuEntry& entry) {
  return entry.label.empty() && entry.kind == MenuEntry::standard ? standardOf(entry.role).label : entry.label;
}

Keys keysOf(const MenuEntry& entry) {
  if (entry.kind == MenuEntry::standard && entry.accelerator.empty()) return toKeys(standardOf(entry.role).accelerator);
  return toKeys(entry.accelerator);
}

void toggleFullscreen(GtkWindow* frame) {
  auto state = ::gdk_window_get_state(::gtk_widget_get_window(GTK_WIDGET(frame)));
  state& GDK_WINDOW_STATE_FULLSCREEN ? ::gtk_window_unfullscreen(frame) : ::gtk_window_fullscreen(frame);
}

}  // namespace

Keys toKeys(std::string_view accelerator) {
  std::string name(accelerator);  // "<Control><Shift>N" for GTK
  for (auto [from, to] : {std::pair{"CmdOrCtrl+", "<Control>"}, {"Shift+", "<Shift>"}, {"Alt+", "<Alt>"}}) {
    name = text::replaceAll(std::move(name), from, to);
  }
  Keys keys;
  ::gtk_accelerator_parse(name.c_str(), &keys.key, &keys.modifiers);
  return keys;
}

Result<> Menus::setAppMenu(std::vector<MenuEntry> entries) {
  appMenu_ = std::move(entries);
  for (auto& menu : attached_) refill(menu);
  return {};
}

GtkWidget* Menus::attach(GtkWindow* frame, WebKitWebView* page, bool withBar) {
  auto* bar = withBar ? ::gtk_menu_bar_new() : nullptr;
  attached_.push_back({{frame, page}, bar, nullptr});
  refill(attached_.back());
  // A film that a page shows on the whole screen gets all of it.
  for (auto [signal, isWhole] : {std::pair{"enter-fullscreen", true}, {"leave-fullscreen", false}}) {
    connect(page, signal, [bar, isWhole = isWhole](WebKitWebView*) {
      if (bar) ::gtk_widget_set_visible(bar, !isWhole);
      return false;
    });
  }
  connect(frame, "destroy", [this, frame](GtkWidget*) {
    std::erase_if(attached_, [&](const Attached& menu) { return menu.target.frame == frame; });
  });
  return bar;
}

void Menus::refill(Attached& menu) {
  auto* frame = menu.target.frame;
  if (menu.keys) ::gtk_window_remove_accel_group(frame, menu.keys);
  menu.keys = ::gtk_accel_group_new();
  for (const auto* entries : {&appMenu_, &trayMenu_}) connectKeys(menu.keys, *entries, menu.target);
  ::gtk_window_add_accel_group(frame, menu.keys);
  ::g_object_unref(menu.keys);  // the window keeps it

  if (!menu.bar) return;
  auto drop = [](GtkWidget* item, gpointer) { ::gtk_widget_destroy(item); };
  ::gtk_container_foreach(GTK_CONTAINER(menu.bar), drop, nullptr);
  fill(GTK_MENU_SHELL(menu.bar), appMenu_, menu.target);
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
  auto* item = ::gtk_menu_item_new_with_label(labelOf(entry).c_str());
  auto keys = keysOf(entry);
  ::gtk_accel_label_set_accel(GTK_ACCEL_LABEL(::gtk_bin_get_child(GTK_BIN(item))), keys.key, keys.modifiers);
  connect(item, "activate", [this, entry, target](GtkWidget*) { perform(entry, target); });
  return item;
}

void Menus::connectKeys(GtkAccelGroup* keys, const std::vector<MenuEntry>& entries, const Target& target) {
  for (const auto& entry : entries) {
    if (entry.kind == MenuEntry::submenu) connectKeys(keys, entry.entries, target);
    auto own = keysOf(entry);
    if (own.key == 0) continue;
    auto onPress = [this, entry, target](GtkAccelGroup*, GObject*, guint, GdkModifierType) {
      perform(entry, target);
      return true;
    };
    ::gtk_accel_group_connect(keys, own.key, own.modifiers, GTK_ACCEL_VISIBLE, newClosure(std::function(onPress)));
  }
}

void Menus::perform(const MenuEntry& entry, const Target& target) {
  if (entry.kind == MenuEntry::standard) return performStandard(entry, target);
  if (onAction_) onAction_(entry.id);
}

// The program ends with its last window, unless a page has asked the user and they want to stay.
void Menus::closeAllWindows() {
  for (const auto& menu : attached_) ::gtk_window_close(menu.target.frame);
}

void Menus::performStandard(const MenuEntry& entry, const Target& target) {
  if (entry.role == Role::quit) return closeAllWindows();
  if (entry.role == Role::about) return ::gtk_show_about_dialog(target.frame, "version", version_.c_str(), nullptr);
  if (!target.frame) return;
  if (auto* editing = standardOf(entry.role).editing)
    return ::webkit_web_view_execute_editing_command(target.page, editing);
  if (entry.role == Role::fullscreen) return toggleFullscreen(target.frame);
  if (entry.role == Role::minimize) return ::gtk_window_iconify(target.frame);
  if (entry.role == Role::closeWindow) return ::gtk_window_close(target.frame);
}

}  // namespace pelora::platform::gtk

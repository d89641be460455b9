/*
 * Builds the menu bar and the tray menu as data and ties their entries to what they do. An action
 * entry carries an id, and one handler looks that id up in a table of functions, which lets both
 * menus share a function. The functions send an event to the pages, run a script in the main
 * window, or call other parts of the shell. Standard entries have a role in place of an id, and no
 * function here.
 */
#include "shell/window/menus.h"

#include "shell/bridge/commands.h"
#include "shell/embedded.h"
#include "shell/log.h"
#include "shell/window/windows.h"

namespace pelora::shell {

namespace {

using platform::MenuEntry;
using platform::Role;

MenuEntry action(std::string id, std::string label, std::string accelerator = {}) {
  return {
      .kind = MenuEntry::action, .id = std::move(id), .label = std::move(label), .accelerator = std::move(accelerator)};
}
MenuEntry standard(Role role, std::string label = {}) {
  return {.kind = MenuEntry::standard, .label = std::move(label), .role = role};
}
MenuEntry separator() { return {.kind = MenuEntry::separator}; }
MenuEntry submenu(std::string label, std::vector<MenuEntry> entries) {
  return {.kind = MenuEntry::submenu, .label = std::move(label), .entries = std::move(entries)};
}

// Each id given to action(), here and in trayMenu(), needs a function under the same id in
// installMenus(). An entry without one can be chosen, but nothing happens.
std::vector<MenuEntry> appMenu() {
  return {
      submenu("File", {action("file_new_doc", "New document", "CmdOrCtrl+N"), separator(),
                       standard(Role::quit, "Quit Pelora")}),
      submenu("Edit", {standard(Role::undo), standard(Role::redo), separator(), standard(Role::cut),
                       standard(Role::copy), standard(Role::paste), standard(Role::selectAll)}),
      submenu("View", {standard(Role::fullscreen), separator(), standard(Role::minimize), standard(Role::closeWindow)}),
      submenu("History", {action("history_back", "Back", "Alt+Left"), action("history_forward", "Forward", "Alt+Right"),
                          separator(), action("history_reload", "Reload", "CmdOrCtrl+R")}),
      submenu("Help", {action("help_check_updates", "Check for updates..."), separator(),
                       action("help_open_diagnostics", "Open diagnostics folder"), separator(),
                       standard(Role::about, "About Pelora")}),
  };
}

std::vector<MenuEntry> trayMenu() {
  return {
      action("tray_show", "Show Pelora"),
      action("tray_quick_capture", "Quick capture", "CmdOrCtrl+Shift+N"),
      action("tray_sync", "Sync now"),
      action("tray_check_updates", "Check for updates..."),
      separator(),
      standard(Role::quit, "Quit Pelora"),
  };
}

// The exact error goes to the log, while the user gets a general message.
void showDiagnostics(platform::Platform& platform) {
  auto opened = openDiagnostics(platform.desktop);
  if (opened) return;
  logf("[diagnostics] {}", opened.error().text());
  platform.dialogs.ask({
      .kind = platform::Message::error,
      .title = "Diagnostics unavailable",
      .text = "Pelora could not open the diagnostics folder. Please try again or contact support.",
      .buttons = {"OK"},
  });
}

}  // namespace

Result<> installMenus(platform::Platform& platform, PageEvents& events, WebBundles& bundles, SelfUpdate& updates,
                      Tasks& tasks) {
  // This helper and the next one keep the bare pointer they are given, so the text has to outlive
  // the menus, as a string literal does.
  auto sendToPages = [&](const char* action) { return [&events, action] { events.sendText("menu-action", action); }; };
  auto runInMain = [&](const char* script) {
    return [&windows = platform.windows, script] { (void)windows.runScript("main", script); };  // if it's there
  };
  auto checkForUpdates = [&] {
    showMainWindow(platform.windows);  // which tells what comes of it
    bundles.checkNow(WebBundles::For::updates);
    updates.checkNow();
  };
  // Runs as a task, so that the menu's handler needn't wait for the folder to open. If the task
  // can't be started, that stands in the log.
  auto openDiagnostics = [&] {
    orLog("[diagnostics]", tasks.start("diagnostics", [&](const Context&) { showDiagnostics(platform); }));
  };
  // These functions hold references to the objects that installMenus() was given and are called
  // after it has returned, so those objects have to live as long as an entry can be chosen.
  const std::map<std::string, std::function<void()>> actions = {
      {"file_new_doc", sendToPages("new-document")},
      {"tray_sync", sendToPages("sync-now")},
      {"tray_show", [&] { showMainWindow(platform.windows); }},
      {"history_back", runInMain("window.history.back()")},
      {"history_forward", runInMain("window.history.forward()")},
      {"history_reload", runInMain("window.location.reload()")},
      {"tray_quick_capture", [&] { showQuickCapture(platform.windows); }},
      {"help_check_updates", checkForUpdates},
      {"tray_check_updates", checkForUpdates},
      {"help_open_diagnostics", openDiagnostics},
  };

  // The handler gets its own copy of the table, since the local one is gone when installMenus()
  // returns. It is set before the menus are, so it is in place when their entries appear.
  platform.menus.onAction([actions](const std::string& id) {
    if (auto action = actions.find(id); action != actions.end()) action->second();
  });
  // If the menu bar can't be set, the error is returned at once and no tray icon is added.
  TRY(platform.menus.setAppMenu(appMenu()));
  return platform.menus.addTray(
      {.id = "main", .tooltip = "Pelora", .iconPNG = std::string(embedded::icon), .menu = trayMenu()});
}

}  // namespace pelora::shell

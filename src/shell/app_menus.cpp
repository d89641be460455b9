#include "shell/app_menus.h"

#include "shell/command_table.h"
#include "shell/embedded.h"
#include "shell/quick_capture.h"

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

std::vector<MenuEntry> appMenu(const ShellSettings& settings) {
  auto about = standard(Role::about, "About Pelora");
  about.about = {.name = settings.productName, .version = settings.version};
  return {
      submenu("File", {action("file_new_doc", "New document", "CmdOrCtrl+N"), separator(),
                       standard(Role::quit, "Quit Pelora")}),
      submenu("Edit", {standard(Role::undo), standard(Role::redo), separator(), standard(Role::cut),
                       standard(Role::copy), standard(Role::paste), standard(Role::selectAll)}),
      submenu("View", {standard(Role::fullscreen), separator(), standard(Role::minimize), standard(Role::closeWindow)}),
      submenu("History", {action("history_back", "Back", "Alt+Left"), action("history_forward", "Forward", "Alt+Right"),
                          separator(), action("history_reload", "Reload", "CmdOrCtrl+R")}),
      submenu("Help", {action("help_check_updates", "Check for updates..."), separator(),
                       action("help_open_diagnostics", "Open diagnostics folder"), separator(), about}),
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

void showMain(Shell& shell) {
  auto& windows = shell.platform().windows;
  // They fail only when the window is gone.
  (void)windows.show("main");
  (void)windows.focus("main");
  (void)windows.unminimize("main");
}

void runInMain(Shell& shell, const std::string& script) {
  (void)shell.platform().windows.runScript("main", script);  // fails only when the window is gone
}

void checkForUpdates(Shell& shell) {
  auto started = runCommand(shell, "web_bundle_check_now");
  if (!started) logLine(fmt::format("[web-bundle] manual check failed: {}", started.error().text()));
  shell.startTask("updates", [&shell] {
    auto checked = runCommand(shell, "check_for_updates_now");
    if (!checked) logLine(fmt::format("[updater] manual check failed: {}", checked.error().text()));
  });
}

void openDiagnostics(Shell& shell) {
  auto opened = runCommand(shell, "open_diagnostics_folder");
  if (opened) return;
  logLine(fmt::format("[diagnostics] {}", opened.error().text()));
  shell.platform().dialogs.ask({
      .kind = platform::Message::error,
      .title = "Diagnostics unavailable",
      .text = "Pelora could not open the diagnostics folder. Please try again or contact support.",
      .buttons = {"OK"},
  });
}

void doAction(Shell& shell, const std::string& id) {
  using Action = void (*)(Shell & shell);
  static const std::map<std::string, Action> actions = {
      {"file_new_doc", [](Shell& shell) { shell.emitStringEvent("menu-action", "new-document"); }},
      {"tray_sync", [](Shell& shell) { shell.emitStringEvent("menu-action", "sync-now"); }},
      {"tray_show", showMain},
      {"history_back", [](Shell& shell) { runInMain(shell, "window.history.back()"); }},
      {"history_forward", [](Shell& shell) { runInMain(shell, "window.history.forward()"); }},
      {"history_reload", [](Shell& shell) { runInMain(shell, "window.location.reload()"); }},
      {"tray_quick_capture", openQuickCapture},
      {"help_check_updates", checkForUpdates},
      {"tray_check_updates", checkForUpdates},
      {"help_open_diagnostics", openDiagnostics},
  };
  if (auto found = actions.find(id); found != actions.end()) found->second(shell);
}

}  // namespace

Result<> installMenus(Shell& shell) {
  auto& menus = shell.platform().menus;
  TRY(menus.setAppMenu(appMenu(shell.settings())));
  platform::TraySpec tray{
      .id = "main", .tooltip = "Pelora", .iconPNG = std::string(embedded::icon), .menu = trayMenu()};
  TRY(menus.addTray(std::move(tray), [&shell](platform::TrayClick click) {
    if (click.button == platform::TrayClick::left && click.released && !click.twice) showMain(shell);
  }));
  menus.onAction([&shell](const std::string& id) { doAction(shell, id); });
  return {};
}

Commands menuCommands() {
  return {
      {"open_diagnostics_folder", Runs::inlined,
       [](Shell& shell, const Arguments&) {
         return runCommand(shell, "open_bridge_resource", R"({"resourceId":"diagnostics"})");
       }},
  };
}

}  // namespace pelora::shell

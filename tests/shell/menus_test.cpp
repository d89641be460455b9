#include "shell/window/menus.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using platform::MenuEntry;
using platform::Role;

// "File(file_new_doc:New document:CmdOrCtrl+N -- #0:Quit Pelora)"
std::string outline(const std::vector<MenuEntry>& entries) {
  std::vector<std::string> parts;
  for (const auto& entry : entries) {
    switch (entry.kind) {
      case MenuEntry::action: {
        auto keys = entry.accelerator.empty() ? "" : ":" + entry.accelerator;
        parts.push_back(fmt::format("{}:{}{}", entry.id, entry.label, keys));
        break;
      }
      case MenuEntry::standard: parts.push_back(fmt::format("#{}:{}", int(entry.role), entry.label)); break;
      case MenuEntry::separator: parts.push_back("--"); break;
      case MenuEntry::submenu: parts.push_back(fmt::format("{}({})", entry.label, outline(entry.entries))); break;
    }
  }
  return text::join(parts, ", ");
}

TEST(Menus, HaveTheirEntries) {
  RunningShell running;
  EXPECT_EQ(outline(running.desktop.menus.appMenu()),
            "File(file_new_doc:New document:CmdOrCtrl+N, --, #0:Quit Pelora), "
            "Edit(#1:, #2:, --, #3:, #4:, #5:, #6:), View(#7:, --, #8:, #9:), "
            "History(history_back:Back:Alt+Left, history_forward:Forward:Alt+Right, --, "
            "history_reload:Reload:CmdOrCtrl+R), "
            "Help(help_check_updates:Check for updates..., --, "
            "help_open_diagnostics:Open diagnostics folder, --, #10:About Pelora)");
  auto tray = running.desktop.menus.tray();
  EXPECT_EQ(outline(tray.menu),
            "tray_show:Show Pelora, tray_quick_capture:Quick capture:CmdOrCtrl+Shift+N, tray_sync:Sync now, "
            "tray_check_updates:Check for updates..., --, #0:Quit Pelora");
  EXPECT_TRUE(tray.iconPNG.starts_with("\x89PNG"));
}

TEST(Menus, ActOnTheMainWindow) {
  RunningShell running;
  running.desktop.record.take();
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"tray_show", {"show main"}},
      {"history_back", {"run main: window.history.back()"}},
      {"history_forward", {"run main: window.history.forward()"}},
      {"history_reload", {"run main: window.location.reload()"}},
  };
  for (const auto& [id, calls] : cases) {
    running.desktop.menus.choose(id);
    EXPECT_EQ(running.desktop.record.take(), calls) << id;
  }
}

TEST(Menus, TellThePage) {
  RunningShell running;
  running.listen("menu-action");
  running.desktop.menus.choose("file_new_doc");
  running.desktop.menus.choose("tray_sync");
  EXPECT_EQ(running.awaitEvent("menu-action"), R"("new-document")");
  EXPECT_EQ(running.awaitEvent("menu-action"), R"("sync-now")");
}

TEST(Menus, WorkWithoutATray) {
  RunningShell running([](auto& desktop) { desktop.record.fail("add tray", "no space left on device"); });
  running.listen("menu-action");
  running.desktop.menus.choose("file_new_doc");
  EXPECT_EQ(running.awaitEvent("menu-action"), R"("new-document")");
}

TEST(Menus, SayWhenTheDiagnosticsCannotBeOpened) {
  RunningShell running([](auto& desktop) { desktop.record.fail("open folder", "no file browser"); });
  running.desktop.dialogs.press(0);
  running.desktop.menus.choose("help_open_diagnostics");
  EXPECT_EQ(running.desktop.record.await("ask"),
            "ask Diagnostics unavailable: Pelora could not open the diagnostics folder. Please try again or contact "
            "support. [OK]");
}

}  // namespace
}  // namespace pelora::shell

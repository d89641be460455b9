/*
 * Runs the shell on a scripted desktop and checks what it does there: setting up, a second
 * instance, ending, links, downloads and events. Calls that the shell makes on the desktop land in
 * desktop.record, where take() empties it and await() waits for an entry still to come.
 * record.fail() makes a chosen call fail, so that the tests can see how the shell goes on.
 */
#include "shell/shell.h"

#include <gmock/gmock.h>

#include "base/json.h"
#include "shell/pages/events.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using testing::ElementsAre;

TEST(Shell, OpensItsWindowAndSetsTheDesktopUp) {
  RunningShell running;
  EXPECT_THAT(running.desktop.record.take(),
              ElementsAre("claim first instance: pelora-desktop", "create main pelora-app://localhost/", "set app menu",
                          "add tray main", "register shortcut CmdOrCtrl+Shift+N"));
  auto window = running.desktop.windows.specOf("main");
  EXPECT_EQ(window.minWidth, 720);
  EXPECT_EQ(window.background.dark, 0x0F172Au);
  EXPECT_EQ(running.invoke("has_quick_capture_shortcut"), "true");
  running.desktop.windows.close("main");
  EXPECT_EQ(running.stop(), 0);
}

TEST(Shell, GoesOnWithoutTrayOrShortcut) {
  testing::internal::CaptureStderr();
  RunningShell running([](auto& desktop) {
    desktop.record.fail("add tray", "no tray here");
    desktop.record.fail("register shortcut", "keys taken");
  });
  EXPECT_EQ(running.invoke("has_quick_capture_shortcut"), "false");
  running.stop();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[chrome] menu/tray setup failed: no tray here\n"
            "[quick-capture] global shortcut registration failed: keys taken\n");
}

TEST(Shell, LeavesTheDesktopToTheFirstInstance) {
  // Calls runDesktop() directly, as it returns at once when another instance is first. The
  // argument x shows up in the claim, and the record holds nothing else, so no window was made.
  platform::ScriptedPlatform desktop;
  desktop.desktop.firstInstance = false;
  testing::internal::CaptureStderr();
  EXPECT_EQ(runDesktop(desktop.platform, builtInSettings(), {"pelora-desktop", "x"}), 0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::StartsWith("Pelora runs already."));
  EXPECT_THAT(desktop.record.take(), ElementsAre("claim first instance: pelora-desktop x"));
}

TEST(Shell, EndsWhateverItIsDoing) {
  RunningShell running;
  std::thread page([&] { running.invoke("desktop_pick_path", R"({"kind":"file"})"); });
  // Waits until the picker is open, so that stop() meets a command that nobody answers. The join
  // can end only if stopping releases it.
  EXPECT_NE(running.desktop.record.await("choose"), "");
  EXPECT_EQ(running.stop(), 0);
  page.join();
}

TEST(Shell, OpensLinksWhereTheyBelong) {
  RunningShell running;
  // std::tie keeps references, so both names stand for the members of running, not for copies.
  auto [pages, record] = std::tie(running.desktop.pages, running.desktop.record);
  const std::pair<const char*, const char*> cases[] = {
      {"https://example.com/", "open link https://example.com/"},
      {"pelora-app://localhost/notes/1", R"(run main: location.assign("pelora-app://localhost/notes/1"))"},
      {"file:///etc/passwd", "ask Link not opened: Pelora opens only web, mail and telephone links"},
      {"pelora://magic-login?token", "ask Link not opened"},
  };
  for (auto [link, opened] : cases) {
    pages.followLink(link);
    EXPECT_NE(record.await(opened), "") << link;
  }
  // Two of the links above were refused, and each left a dialog that takes a button.
  for (int dialog = 0; dialog < 2; ++dialog) running.desktop.dialogs.press(0);
  pages.followLink("pelora://documents/7");
  EXPECT_EQ(running.invoke("take_pending_deep_link"), R"("pelora://documents/7")");
  record.fail("open link", "no program on this system opens mailto:a@example.com");
  pages.followLink("mailto:a@example.com");
  EXPECT_NE(record.await("ask Link not opened: no program"), "");
}

TEST(Shell, TellsWhereDownloadsAre) {
  RunningShell running;
  auto [pages, record] = std::tie(running.desktop.pages, running.desktop.record);
  pages.download("/home/mara/Downloads/plan (1).pdf");
  EXPECT_NE(record.await("notify Downloaded: /home/mara/Downloads/plan (1).pdf"), "");
  record.fail("notify", "nobody shows them");
  pages.download(fail("plan.pdf: disk full"));
  EXPECT_NE(record.await("ask Not downloaded: plan.pdf: disk full"), "");
}

TEST(Events, ReachPagesInOrderAsData) {
  RunningShell running;
  PageEvents events(running.desktop.loop, running.desktop.windows);
  events.sendText("unheard", "x");
  running.desktop.loop.play([&] { events.listen("main", "line"); });
  // Pasted into JavaScript as it stands, this would end a script element and a string literal;
  // U+2028 counted as a line end inside literals before ES2019.
  const std::string hostile = "</script>\"); alert(1); (\"\u2028\\";
  events.sendText("line", hostile);
  events.send("line", R"({"__proto__":1})");
  EXPECT_EQ(json::decode<std::string>(running.awaitEvent("line")).value(), hostile);
  EXPECT_EQ(running.awaitEvent("line"), R"({"__proto__":1})");

  std::vector<std::thread> senders;
  for (int sender = 0; sender < 4; ++sender) {
    senders.emplace_back([&] {
      for (int i = 0; i < 250; ++i) events.send("line", std::to_string(i));
    });
  }
  for (auto& sender : senders) sender.join();
  int sum = 0;
  // How the senders interleave is open, so only the sum is checked: each sends 0 to 249, which
  // makes 31125, and four make 124500.
  for (int i = 0; i < 1000; ++i) sum += std::stoi(running.awaitEvent("line"));
  EXPECT_EQ(sum, 4 * 250 * 249 / 2);
  // events is destroyed before running, so the loop it uses is stopped while it still exists.
  running.stop();
}

TEST(Events, GoFromPageToPage) {
  RunningShell running;
  running.listen("note");
  running.invoke("plugin:event|emit_to", R"({"target":"quick-capture","event":"note","payload":1})");
  running.invoke("plugin:event|emit", R"({"event":"note","payload":{"a":2}})", "quick-capture");
  // The first event went to another page. Had it reached this one too, the 1 would come out of
  // awaitEvent() first.
  EXPECT_EQ(running.awaitEvent("note"), R"({"a":2})");
}

}  // namespace
}  // namespace pelora::shell

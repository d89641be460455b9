/*
 * Checks when the quick capture window is made or shown again, and which address it opens.
 */
#include "shell/window/windows.h"

#include <gmock/gmock.h>

#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using testing::ElementsAre;

TEST(QuickCapture, OpensOnceBesideTheMainPage) {
  RunningShell running;
  running.desktop.windows.navigate("main", "http://localhost:3001/notes/1?a=/b#c");
  running.desktop.record.take();

  running.desktop.menus.press("CmdOrCtrl+Shift+N");
  // The call with false mustn't open or show the window a second time.
  running.desktop.menus.press("CmdOrCtrl+Shift+N", false);
  EXPECT_THAT(running.desktop.record.take(), ElementsAre("create quick-capture http://localhost:3001/capture"));
  auto window = running.desktop.windows.specOf("quick-capture");
  EXPECT_TRUE(window.alwaysOnTop);
  EXPECT_EQ(std::pair(window.width, window.height), std::pair(520, 400));

  running.desktop.menus.choose("tray_quick_capture");
  EXPECT_THAT(running.desktop.record.take(), ElementsAre("show quick-capture"));

  running.desktop.windows.close("main");
  running.desktop.record.take();
  // The new main window starts at the application's first page, not at the notes page that the
  // closed one had.
  running.desktop.menus.choose("tray_show");
  EXPECT_THAT(running.desktop.record.take(), ElementsAre("create main pelora-app://localhost/"));
}

TEST(QuickCapture, KnowsItsPage) {
  // A page from localhost keeps its origin with the port and loses its path; foreign, blank or
  // empty addresses fall back to the application's own capture page.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"pelora-app://localhost/", "pelora-app://localhost/capture"},
      {"http://localhost:3001/notes", "http://localhost:3001/capture"},
      {"https://example.com/notes", "pelora-app://localhost/capture"},
      {"about:blank", "pelora-app://localhost/capture"},
      {"", "pelora-app://localhost/capture"},
  };
  for (auto [page, capture] : cases) EXPECT_EQ(capturePageBeside(page), capture) << page;
}

}  // namespace
}  // namespace pelora::shell

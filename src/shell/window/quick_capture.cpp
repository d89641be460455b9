/*
 * Opens the quick capture window or brings back the one that exists, taking the address of a new
 * one from the origin of the main window's page.
 */
#include "shell/window/quick_capture.h"

#include "shell/log.h"
#include "shell/settings.h"

namespace pelora::shell {

std::string capturePageBeside(std::string_view pageURL) {
  auto scheme = pageURL.find("://");
  if (scheme == pageURL.npos) return fmt::format("{}/capture", appOrigin);
  return fmt::format("{}/capture", pageURL.substr(0, pageURL.find_first_of("/?#", scheme + 3)));
}

void openQuickCapture(platform::Windows& windows) {
  if (windows.exists("quick-capture")) {
    windows.show("quick-capture");
    windows.focus("quick-capture");
    windows.unminimize("quick-capture");
    return;
  }
  auto made = windows.create({
      .label = "quick-capture",
      .title = "Quick capture",
      .url = capturePageBeside(windows.pageURL("main").value_or("")),
      .width = 520,
      .height = 400,
      .minWidth = 360,
      .minHeight = 280,
      .alwaysOnTop = true,
  });
  if (!made) return logf("[quick-capture] window create failed: {}", made.error().text());
  windows.focus("quick-capture");
}

}  // namespace pelora::shell

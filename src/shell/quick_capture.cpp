#include "shell/quick_capture.h"

namespace pelora::shell {

std::string capturePageBeside(std::string_view pageURL) {
  auto scheme = pageURL.find("://");
  if (scheme == pageURL.npos) return fmt::format("{}/capture", appOrigin);
  return fmt::format("{}/capture", pageURL.substr(0, pageURL.find_first_of("/?#", scheme + 3)));
}

void openQuickCapture(Shell& shell) {
  auto& windows = shell.platform().windows;
  if (windows.exists("quick-capture")) {
    // They fail only when the window has been closed just now.
    (void)windows.show("quick-capture");
    (void)windows.focus("quick-capture");
    (void)windows.unminimize("quick-capture");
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
  if (!made) return logLine(fmt::format("[quick-capture] window create failed: {}", made.error().text()));
  (void)windows.focus("quick-capture");  // a new window mostly has it anyway
}

}  // namespace pelora::shell

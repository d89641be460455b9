/*
 * Shows the main window and the quick capture window, creating either from its description when it
 * isn't there. A failure goes to the log, and for the main window to the caller as well.
 */
#include "shell/window/windows.h"

#include "shell/log.h"
#include "shell/settings.h"

namespace pelora::shell {

namespace {

constexpr platform::Background pageColours = {.light = 0xFFFFFF, .dark = 0x0F172A};

// A window that exists keeps its page and size: of the description just the label counts then.
Result<> show(platform::Windows& windows, const platform::WindowSpec& spec) {
  return windows.exists(spec.label) ? windows.show(spec.label) : windows.create(spec);
}

}  // namespace

bool showMainWindow(platform::Windows& windows) {
  auto shown = show(windows, mainWindow());
  orLog("[shell] can't open the window", shown);
  return shown.has_value();
}

void showQuickCapture(platform::Windows& windows) {
  auto shown = show(windows, {
                                 .label = "quick-capture",
                                 .title = "Quick capture",
                                 .url = capturePageBeside(windows.pageURL("main").value_or("")),
                                 .width = 520,
                                 .height = 400,
                                 .minWidth = 360,
                                 .minHeight = 280,
                                 .alwaysOnTop = true,
                                 .background = pageColours,
                             });
  orLog("[quick-capture] window create failed", shown);
}

platform::WindowSpec mainWindow() {
  return {
      .label = "main",
      .title = "Pelora",
      .url = fmt::format("{}/", appOrigin),
      .width = 1280,
      .height = 800,
      .minWidth = 720,
      .minHeight = 480,
      .menuBar = true,
      .background = pageColours,
  };
}

std::string capturePageBeside(std::string_view pageURL) {
  // The slash is part of the comparison, since without it an origin ending in port 80 would also
  // match port 8080. Whatever doesn't match leads to the program's own origin, as does the empty
  // text used when the main window has no page address.
  bool isDevelopment = pageURL.starts_with(fmt::format("{}/", developmentOrigin));
  return fmt::format("{}/capture", isDevelopment ? developmentOrigin : appOrigin);
}

}  // namespace pelora::shell

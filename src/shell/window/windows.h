#pragma once

#include <string>
#include <string_view>

#include "platform/windows.h"

// The program's two windows. Main thread.
namespace pelora::shell {

// Both bring their window to the front, and make it when it isn't there: either may be closed while the
// other stays open. When the desktop refuses, that stands in the log.
bool showMainWindow(platform::Windows& windows);    // false then
void showQuickCapture(platform::Windows& windows);  // for a note in between

platform::WindowSpec mainWindow();

// Where the page for notes stands: beside the page that the main window shows, so that both are of one
// copy of the application.
std::string capturePageBeside(std::string_view pageURL);

}  // namespace pelora::shell

#pragma once

#include <string>
#include <string_view>

#include "platform/windows.h"

namespace pelora::shell {

// Shows the small window for a note in between, or brings it back. Main thread.
void openQuickCapture(platform::Windows& windows);

// Where its page stands: beside the page that the main window shows, so that both are of one copy of
// the application.
std::string capturePageBeside(std::string_view pageURL);

}  // namespace pelora::shell

#pragma once

#include <string>
#include <string_view>

#include "platform/dialogs.h"
#include "shell/pages/call.h"

namespace pelora::shell {

// Saves a document that a page has made, where the user wants it.
Commands pdfCommands(platform::Dialogs& dialogs);

// A file name that any system takes, from whatever the page suggests.
std::string pdfDefaultFileName(std::string_view suggested);

}  // namespace pelora::shell

#pragma once

#include "platform/dialogs.h"
#include "shell/pages/call.h"

namespace pelora::shell {

// Dialogs in which the user chooses files and folders for a page.
Commands pickerCommands(platform::Dialogs& dialogs);

// Opens the dialog and waits for its end. Nothing when it was cancelled.
std::vector<platform::Chosen> awaitChoice(const Context& context, platform::Dialogs& dialogs,
                                          platform::FileChoice choice);

}  // namespace pelora::shell

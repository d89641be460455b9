#pragma once

#include "shell/shell.h"

// The program replaces itself by a newer release that the service has signed.
namespace pelora::shell {

// Looks for one, asks the user, stops the bridge, downloads, verifies, installs and restarts. With
// `interactive` it also says when there is nothing new. Waits for the user's answers.
Result<> runDesktopUpdate(Shell& shell, bool interactive);

void checkForUpdateAtStart(Shell& shell);

Commands updateCommands();

}  // namespace pelora::shell

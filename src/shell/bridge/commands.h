#pragma once

#include "platform/desktop.h"
#include "shell/pages/call.h"

namespace pelora::shell {

// What pages can have the bridge do, and the folders that they can have shown.
Commands bridgeCommands(platform::Desktop& desktop);

// Shows the folder of the bridge's logs and gives its path.
Result<std::string> openDiagnostics(platform::Desktop& desktop);

}  // namespace pelora::shell

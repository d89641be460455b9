#pragma once

#include "shell/pages/call.h"

namespace pelora::shell {

// What pages can have the bridge do, and the folders that they can have shown.
Commands bridgeCommands();

}  // namespace pelora::shell

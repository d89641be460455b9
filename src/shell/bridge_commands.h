#pragma once

#include "shell/commands.h"

namespace pelora::shell {

// What pages can have the bridge do, and the folders that they can have shown.
Commands bridgeCommands();

}  // namespace pelora::shell

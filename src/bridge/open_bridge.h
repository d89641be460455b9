#pragma once

#include "bridge/bridge.h"
#include "bridge/command_line.h"

namespace pelora {

// All that a process of the bridge stands on, as its command line says. The context ends when the process is told to
// stop.
Result<std::unique_ptr<Bridge>> openBridge(const CommandLine& line, const Context& context);

}  // namespace pelora

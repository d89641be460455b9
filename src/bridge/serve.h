#pragma once

#include <cstdint>
#include <vector>

#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora {

// Runs the daemon with these rooms until the process is told to end: opens the port, saves it where the
// desktop shell looks, answers requests and runs the loops. Afterwards the bridge's context and all its
// tasks have ended. Fails at once when two rooms answer the same path, or another daemon has this configuration.
Result<> serve(Bridge& bridge, std::uint16_t port, const std::vector<Room>& rooms);

}  // namespace pelora

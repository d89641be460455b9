#pragma once

#include <cstdint>
#include <vector>

#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora {

// Two daemons with one configuration would do all work twice, and those of two releases take each other's tables for
// damaged. Waits for one that is ending, and fails at once when it isn't. To be held until all work has ended.
Result<Descriptor> becomeTheDaemon(Bridge& bridge);

// Runs the daemon with these rooms until the process is told to end: opens the port, saves it where the
// desktop shell looks, answers requests and runs the loops. Afterwards the bridge's context and all its
// tasks have ended. Fails at once when two rooms answer the same path.
Result<> serve(Bridge& bridge, std::uint16_t port, const std::vector<Room>& rooms);

}  // namespace pelora

#pragma once

#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::studio {

// For the page that sets the video tools up: which there are, installing them, and whether all is ready for work.
void addToolchainRoutes(Room& room, Bridge& bridge);

}  // namespace pelora::studio

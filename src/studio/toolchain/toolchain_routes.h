#pragma once

#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::studio {

// For the page that sets the video tools up: which there are, installing them, and whether all is ready for work.
// `awaitSearchPath` waits until the PATH of the user's login shell is known; may be empty.
void addToolchainRoutes(Room& room, Bridge& bridge,
                        const std::function<void(const Context& context)>& awaitSearchPath = {});

}  // namespace pelora::studio

#pragma once

#include "bridge/room.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

// What pages do with a project's files: list, import, upload, watch and publish them.
void addMediaRoutes(Room& room, Bridge& bridge);

}  // namespace pelora::studio

#pragma once

#include "bridge/room.h"
#include "runtime/store.h"

namespace pelora::runtime {

// Who can do AI turns here, how they fare, and what else a turn needs. A provider that doesn't describe itself within
// `patience` is told as unavailable; agent programs may take ten seconds and more.
void addProviderRoutes(Room& room, Bridge& bridge, Store& store, Adapters& adapters, Duration patience = 20s);

// Only how they fare, for whoever watches over the bridge.
void addProviderHealth(Room& room, Adapters& adapters, Duration patience = 20s);

}  // namespace pelora::runtime

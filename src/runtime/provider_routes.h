#pragma once

#include "bridge/room.h"
#include "runtime/store.h"

namespace pelora::runtime {

// The providers of AI turns with their health, and a diagnosis of all that a turn needs. A provider that doesn't
// describe itself within `patience` is listed as unavailable; agent programs may take ten seconds and more.
void addProviderRoutes(Room& room, Bridge& bridge, Store& store, Adapters& adapters, Duration patience = 20s);

// The health of the providers alone, for programs that watch over the bridge.
void addProviderHealth(Room& room, Adapters& adapters, Duration patience = 20s);

}  // namespace pelora::runtime

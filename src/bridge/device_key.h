#pragma once

#include "bridge/bridge.h"

namespace pelora {

// Gives the service this device's public key, so that credentials can be sealed for it. Does nothing
// while signed out; a failure is only logged.
void registerDeviceKey(Bridge& bridge, const Context& context);

}  // namespace pelora

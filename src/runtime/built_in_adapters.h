#pragma once

#include "runtime/protocol/adapter_registry.h"

namespace pelora::models {
class Models;
}

namespace pelora::runtime {

// Adds the models that need no program of the user's: those of the service, "cloud-desktop", and those of this
// machine, "local-desktop".
Result<> addBuiltInAdapters(AdapterRegistry& registry, const Context& context, models::Models& models);

}  // namespace pelora::runtime

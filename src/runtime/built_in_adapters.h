#pragma once

#include <memory>
#include <string>

#include "bridge/bridge.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::models {
class Models;
}

// Providers that need no program of the user's.
namespace pelora::runtime {

// This machine among those that carry out AI turns.
inline std::string runnerIDOf(Bridge& bridge) { return "desktop:" + bridge.device().installID(); }

// The service's own models, as the instance "cloud-desktop". Also carries out the roles of a build that the service
// takes over: ExecutionRequest::cloudExecution.
std::shared_ptr<Adapter> newCloudCompletionAdapter(Bridge& bridge);

// The models of this machine, as the instance "local-desktop".
std::shared_ptr<Adapter> newLocalLlamaAdapter(models::Models& models);

Result<> addBuiltInAdapters(AdapterRegistry& registry, const Context& context, models::Models& models);

}  // namespace pelora::runtime

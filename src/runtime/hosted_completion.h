#pragma once

#include "bridge/bridge.h"
#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// The service's own models, as the instance "cloud-desktop". Also carries out the roles of a build that the service
// takes over: ExecutionRequest::cloudExecution.
std::shared_ptr<Adapter> newCloudCompletionAdapter(Bridge& bridge, std::string runnerID);

}  // namespace pelora::runtime

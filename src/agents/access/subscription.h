#pragma once

#include <map>
#include <memory>
#include <string>

#include "agents/access/model_access.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// What makes an agent's program work under a sign-in that came with the request, instead of the one on this machine.
struct SubscriptionEnvironment {
  std::map<std::string, std::string> variables;
  std::shared_ptr<const TemporaryFolder> folder;  // with the sign-in; to be dropped when the program has ended
};

// Of the subscription that the request names; empty when it names none. The program keeps its sessions in that folder
// too, so none can be resumed later.
Result<SubscriptionEnvironment> prepareSubscriptionEnvironment(Bridge& bridge, const ModelAccess& access);

}  // namespace pelora::agents

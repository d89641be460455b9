#pragma once

#include "agents/runs/run_registry.h"
#include "http/message.h"

namespace pelora::agents {

// The run that a POST request names, {"RunID": "run-7"}. Null when the request has been refused.
std::shared_ptr<AgentRun> requestedRun(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs);

}  // namespace pelora::agents

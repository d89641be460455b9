#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Posts the record of a build that has ended to whoever asked for it. If that fails, it is tried again in the
// background for an hour, unless the build goes on meanwhile.
void postTerminalResult(Bridge& bridge, const std::shared_ptr<AgentRun>& run, const RunInputs::Callback& callback);

}  // namespace pelora::agents

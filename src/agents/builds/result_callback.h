#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Posts the record of a build that has ended to whoever asked for it, up to five times within two minutes.
void postTerminalResult(Bridge& bridge, const Context& context, const RunRecord& run,
                        const RunInputs::Callback& callback);

}  // namespace pelora::agents

#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// How a run that has ended has left its workspace.
struct RetainedWorkspace {
  std::string progress;     // a JSON record, for the service
  std::string fingerprint;  // of its commit, its staged changes and all files that git doesn't ignore
};

// Fails for a run that works, has no workspace, or has left more than 256 MiB.
Result<RetainedWorkspace> inspectAutomationWorkspace(const Config& config, const Context& context,
                                                     const RunRecord& run);

}  // namespace pelora::agents

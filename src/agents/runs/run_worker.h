#pragma once

#include <vector>

#include "agents/runs/run_ending.h"

namespace pelora::agents {

// The first that takes a run does its turns. They live as long as the daemon.
using AgentDrivers = std::vector<AgentDriver*>;

// The error is for the user.
Result<AgentDriver*> findDriver(const RunRecord& run, const AgentDrivers& drivers);

// For TurnTask::onContainerLeft: notes it in the run's record.
std::function<void(bool isLeft)> noteContainerOf(std::shared_ptr<AgentRun> run);

// Does the work of a run: prepares its workspace, has the agent do its turn, and commits the changes. `context` is the
// run's, from AgentRun::begin().
RunEnding workOnRun(Bridge& bridge, const AgentDrivers& drivers, const Context& context,
                    const std::shared_ptr<AgentRun>& run, const std::shared_ptr<Generation>& generation);

}  // namespace pelora::agents

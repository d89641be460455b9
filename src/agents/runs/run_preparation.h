#pragma once

#include <functional>
#include <string>

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Takes each step of the preparation in words, for whoever follows the run.
using TellProgress = std::function<void(const std::string& step)>;

// Makes the run ready for an agent that is to change something, and notes all in its record: the branch on which it is
// based, the folder in which its agent works with the run's branch there, and dependencies in it that fit the branch.
// A run that has its folder goes on in it. One that has vanished is made again on the run's branch, and no commit is
// lost; without that branch, too, this fails.
Result<> prepareRun(Bridge& bridge, const Context& context, AgentRun& run, const TellProgress& tell);

// Gives the run's worktree copies of the packages that the user's checkout has and it lacks.
Result<> copyPackages(const Context& context, const RunRecord& run, const TellProgress& tell);

// Only the first of these, with the commit at which that branch stands. Without a base branch it is the one that is
// checked out in the user's repository.
Result<> findBaseBranch(const Context& context, AgentRun& run);

}  // namespace pelora::agents

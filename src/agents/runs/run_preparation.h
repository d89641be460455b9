#pragma once

#include "agents/runs/agent_run.h"
#include "agents/worktrees/worktrees.h"

namespace pelora::agents {

// What a worktree lacks. Goes behind the agent's task.
struct Missing {
  std::string files;     // of the user's
  std::string packages;  // why they couldn't be installed
};

// Prepares a run that doesn't just ask in the user's checkout: finds its base branch, makes its worktree or goes on in
// the one that it has, and brings packages that fit the branch. All is noted in the run's record. A worktree that has
// vanished is made again without loss of commits; this fails if its branch has gone, too.
Result<Missing> prepareRun(Bridge& bridge, const Context& context, AgentRun& run, const ReportProgress& report);

// What its agent has to know of a worktree: that the user's checkout is another folder. Goes behind the task, too.
std::string aboutWorktree(const Context& context, const RunRecord& run);

// Notes the base branch in the record, and the commit where it stands. By default it is the branch that is checked out
// in the user's repository. One of origin's is fetched first.
Result<> findBaseBranch(const Bridge& bridge, const Context& context, AgentRun& run, const ReportProgress& report);

}  // namespace pelora::agents

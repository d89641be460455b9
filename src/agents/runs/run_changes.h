#pragma once

#include <functional>

#include "agents/repositories/git_command.h"
#include "agents/runs/agent_run.h"
#include "agents/worktrees/staging.h"
#include "bridge/bridge.h"

// What a run has changed: it is committed on the run's branch and told.
namespace pelora::agents {

// Takes what is said about the changes, for whoever follows the run.
using Emit = std::function<void(std::string_view text)>;

// Between what the agent has said and what is told after it. Only from containers come whole lines.
inline std::string_view gapAfterAgent(const RunRecord& run) { return run.isInContainer() ? "\n" : "\n\n"; }

// Commits all that the agent has left. A branch that it has begun and checked out is the run's own from then on.
// Nothing to commit is no error. False while the branch is being rebased: whoever goes on with that commits, too. Fails
// with `unfinished` where the agent has left something that it can bring to an end itself, such as conflicts.
Result<bool> commitWorktree(Bridge& bridge, const Context& context, AgentRun& run, const std::string& message);

// Records what the branch changes since it left its base, and tells it. What has gone meanwhile of the user's own
// branches and stashes is kept and told, too. After a failure, `before` is where the branch stood: one that is still
// there has nothing to tell.
Result<> finalizeDiff(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                      const std::string& before = {});

// For all this. Git waits for ever at a pipe that an agent has left in the place of a ".gitignore".
inline constexpr Duration collectingTime = 10min;

// Both, at the end of a turn, under "code-agent: <task>". When the commit fails, the rest is told all the same.
Result<> collectChanges(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                        const std::string& before = {});

}  // namespace pelora::agents

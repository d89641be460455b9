#pragma once

#include <functional>

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

// What a run has changed: it is committed on the run's branch and told.
namespace pelora::agents {

// Takes what is said about the changes, for whoever follows the run.
using Emit = std::function<void(std::string_view text)>;

// Between what the agent has said and what is told after it. Only from containers come whole lines.
inline std::string_view gapAfterAgent(const RunRecord& run) { return run.isInContainer() ? "\n" : "\n\n"; }

// Makes the branch that the agent has checked out the run's own. Fails when that is its base or one that people
// release from, or none.
Result<> reconcileRunWorktreeBranch(Bridge& bridge, const Context& context, AgentRun& run);

// Commits all that the agent has left, once its branch is reconciled. Nothing to commit is no error, nor is a rebase
// that is under way: it stays as it is. Fails while files have conflicts.
Result<> commitWorktree(Bridge& bridge, const Context& context, AgentRun& run, const std::string& message);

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

#pragma once

#include <functional>

#include "agents/repositories/git_command.h"
#include "agents/runs/agent_run.h"
#include "agents/worktrees/staging.h"
#include "bridge/bridge.h"

// Commits what a run has changed, and reports it.
namespace pelora::agents {

// Gets the report as text, for whoever follows the run.
using Emit = std::function<void(std::string_view text)>;

// Separates the agent's own text from what follows. In containers it ends with a line break.
inline std::string_view gapAfterAgent(const RunRecord& run) { return run.isInContainer() ? "\n" : "\n\n"; }

// Commits all that the agent has left; nothing to commit is no error. If it has switched to a new branch, that becomes
// the run's. Returns false while the branch is being rebased: the next turn commits then. Fails with `unfinished` when
// the agent can mend the cause itself, such as conflicts. `emit` hears of commits that are on no branch.
Result<bool> commitWorktree(Bridge& bridge, const Context& context, AgentRun& run, const std::string& message,
                            Workers workers = Workers::agent, const Emit& emit = {});

// Notes in the record which files the branch changes, and reports them, together with lost branches and stashes of the
// user (keepLostReferences). `before` is given after a failed turn: the branch's commit before it. If that is still the
// same, or the branch changes nothing, there is nothing to report.
Result<> finalizeDiff(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                      const std::string& before = {});

// Uncommitted changes in submodules, one file a line. In the user's checkout, only those since the run began.
std::string leftInSubmodules(const Config& config, const Context& context, const RunRecord& run);

// A limit for all this. Git waits for ever when an agent has left a pipe in the place of a ".gitignore".
inline constexpr Duration collectingTime = 10min;

// Both, at the end of a turn, with the message "code-agent: <task>". Reports also when the commit fails.
Result<> collectChanges(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                        const std::string& before = {});

}  // namespace pelora::agents

#pragma once

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

// Removes worktrees. Branches stay in the user's repository, and so do commits on a detached HEAD.
namespace pelora::agents {

inline constexpr ErrorKind stillRunning{"still running"};

// Removes the run's worktree with all uncommitted changes. Fails for a turn of a conversation, and with `stillRunning`
// while this or another run works there. The files are deleted in the background.
Result<> discardCodeAgentWorktree(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run);

// Packages take most of a worktree's space, and the next turn gets them again. So they are removed after the run; in a
// conversation, after a day without a turn.
void removeUnusedPackages(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run);

// Called after the start and once a day. Removes runs that ended more than two weeks ago, with their worktrees, unless
// something there isn't committed. A conversation's last turn stays known; its worktree is removed after four weeks.
void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs);

// Answers `/code-agent/discard`.
void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs);

}  // namespace pelora::agents

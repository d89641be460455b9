#pragma once

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

// How worktrees go. Their branches stay in the user's repository, and so do commits on none.
namespace pelora::agents {

inline constexpr ErrorKind stillRunning{"still running"};

// Removes the run's worktree with all that isn't committed there. Fails for a turn of a conversation, and with
// `stillRunning` while this or another run works in it. Returns at once: the files go by and by.
Result<> discardCodeAgentWorktree(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run);

// Once after the start: removes what earlier processes have left and nobody needs any more. An old worktree with
// uncommitted changes stays, and its run is known again.
void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs);

// Answers `/code-agent/discard`.
void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs);

}  // namespace pelora::agents

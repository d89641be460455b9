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

// Packages take most of the room in a worktree, and whoever goes on there gets them again. So they go once the run has
// ended, those of a conversation after a day without a turn.
void removeUnusedPackages(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run);

// After the start and once a day: removes what nobody needs any more. Runs that ended more than two weeks ago are
// forgotten with their worktrees, unless something in them would be lost. The last turn of a conversation stays known,
// and its worktree goes after four weeks.
void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs);

// Answers `/code-agent/discard`.
void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs);

}  // namespace pelora::agents

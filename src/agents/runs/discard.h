#pragma once

#include "agents/runs/run_manifests.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

// Removes worktrees. Branches stay in the user's repository, and so do commits on a detached HEAD.
namespace pelora::agents {

inline constexpr ErrorKind stillRunning{"still running"};

// Removes the run's worktree with all uncommitted changes, unless a later run has gone on there. Fails for a turn of a
// conversation, and with `stillRunning` while this or another run works there. The files are deleted in the background.
Result<> discardCodeAgentWorktree(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run);

// Removes what nobody needs any more in a worktree, counted from the last run there. Packages take most of its space.
// Those that the next turn gets again go at once, in a conversation after a day. The worktree itself goes at that age,
// that of a conversation at twice the age, unless something there isn't committed.
void removeUnused(Bridge& bridge, const Context& context, const RunRegistry& runs, const fs::path& worktree,
                  Duration age = timeInSight);

// Called after the start, once a day, and when a run needs room: the same for all worktrees. Then forgets runs that
// ended more than two weeks ago and have none, except for each conversation's last turn.
void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs, Duration age = timeInSight);

// Answers `/code-agent/discard`.
void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs);

}  // namespace pelora::agents

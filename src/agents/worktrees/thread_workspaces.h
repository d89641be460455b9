#pragma once

#include "agents/worktrees/worktrees.h"

// Where the turns of a conversation work, one after the other: in a worktree that they share, or in the user's
// checkout.
namespace pelora::agents {

// Whether the run is such a turn.
bool isThreadTurn(const RunRecord& run);

// Puts that folder on the run's branch and returns it. Fails when that would cost changes that aren't committed.
Result<fs::path> setupThreadWorkspace(Bridge& bridge, const Context& context, const RunRecord& run);

}  // namespace pelora::agents

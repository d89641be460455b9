#pragma once

#include "agents/worktrees/worktrees.h"

// Where the turns of a conversation work, one after the other: in a worktree that they share, or in the user's
// checkout.
namespace pelora::agents {

// Whether the run is such a turn. One in a container has a worktree of its own.
bool isThreadTurn(const RunRecord& run);
bool worksInCheckout(const RunRecord& run);  // of those, one in the user's
bool isSameThread(const RunRecord& a, const RunRecord& b);

// Puts that folder on the run's branch and returns it. Fails when that would cost changes that aren't committed.
Result<fs::path> setupThreadWorkspace(Bridge& bridge, const Context& context, const RunRecord& run);

// How the names of a conversation's worktrees begin, one for each repository.
std::string threadPrefix(std::uint64_t conversationID);

// Held while a worktree of a conversation is made or removed.
Result<Descriptor> lockThreads(const Context& context, const Config& config);

}  // namespace pelora::agents

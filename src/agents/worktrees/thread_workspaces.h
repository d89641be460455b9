#pragma once

#include "agents/worktrees/worktrees.h"

// The workspaces of conversations. All turns of one work in the same worktree, or in the user's checkout.
namespace pelora::agents {

// Whether the run is such a turn. Those in containers have worktrees of their own.
bool isThreadTurn(const RunRecord& run);
bool worksInCheckout(const RunRecord& run);  // of those, one in the user's
bool isSameThread(const RunRecord& a, const RunRecord& b);

// Switches that folder to the run's branch and returns it. Fails rather than lose uncommitted changes.
Result<fs::path> setupThreadWorkspace(Bridge& bridge, const Context& context, const RunRecord& run,
                                      const ReportProgress& report = {});

// The prefix of the names of a conversation's worktrees. It has one for each repository.
std::string threadPrefix(std::uint64_t conversationID);

// Held while a worktree of a conversation is made or removed.
Result<Descriptor> lockThreads(const Context& context, const Config& config);

}  // namespace pelora::agents

#pragma once

#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/run_record.h"
#include "base/context.h"
#include "base/files.h"

// Hands to git what an agent has left, for the next commit.
namespace pelora::agents {

// All of it, or as much as git takes when that fails. The worktree is the run's own.
Result<> stageInWorktree(const Context& context, const RunRecord& run, const fs::path& worktree);

// The same in the user's checkout, where they work beside the agent: but for what was there before the run.
Result<> stageInCheckout(const Context& context, const RunRecord& run, const fs::path& checkout,
                         const RepositoryBefore& before);

// Whether something there that isn't committed has changed after that time, or git can't tell.
bool hasChangedSince(const Context& context, const fs::path& checkout, Time time);

// Whether files there still have conflicts, or git can't tell.
bool hasConflicts(const Context& context, const fs::path& folder);

// Whether a commit would conclude what the user is in the middle of there, or git can't tell.
bool isMerging(const Context& context, const fs::path& checkout);

}  // namespace pelora::agents

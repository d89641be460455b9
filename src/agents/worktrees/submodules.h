#pragma once

#include "agents/worktrees/run_record.h"
#include "base/context.h"
#include "base/files.h"

// Work in the submodules of a worktree. It lies there alone: the branch has nothing of it but the number of a commit.
namespace pelora::agents {

// Those that are checked out, by their paths. Git itself tells, as an agent may hide one from who only looks around.
std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree);

// Whether some have been there, perhaps with work that would be lost with the worktree.
bool hasSubmodules(const Context& context, const fs::path& worktree);

// Those of which the run's branch has another commit than its base, or which it adds, as the run's repository has it.
Result<std::vector<fs::path>> submodulesChangedBy(const Context& context, const RunRecord& run);

// Takes the commits at which they stand over into the user's own submodules, or into the repository where one isn't
// checked out: "refs/pelora-agent/kept/<run>/<commit>". Those that others have stay where they are. Some can't ever be
// kept, as an agent has fetched or left a part of the repository only: then this keeps all others, and fails so.
inline constexpr ErrorKind incompleteSubmodule{"incomplete submodule"};
Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree);

}  // namespace pelora::agents

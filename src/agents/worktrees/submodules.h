#pragma once

#include "agents/run_record.h"
#include "base/context.h"
#include "base/files.h"

// Commits in the submodules of a worktree. They exist there alone: the run's branch holds only their numbers.
namespace pelora::agents {

// All that are checked out, also nested ones, as paths below the worktree. Read from the index, as an agent could hide
// one's folder.
std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree);

// All submodules in the output of `git ls-files -z --stage`, checked out or not.
std::vector<fs::path> submodulesAmong(const std::vector<std::string_view>& entries);

// Checks out the submodules that the worktree lacks, from copies of those in the user's checkout: without a network,
// and with nothing of theirs that could run. Returns those that the checkout lacks, too, or for which there is no room.
std::vector<fs::path> checkOutSubmodules(const Context& context, const fs::path& checkout, const fs::path& worktree);

// Whether submodules have commits that would be lost with the worktree, as keepSubmoduleCommits() doesn't find them.
bool hasHiddenCommits(const Context& context, const fs::path& worktree);

// Submodules that the run's branch changes or adds, as the user's repository has it.
Result<std::vector<fs::path>> submodulesChangedBy(const Context& context, const RunRecord& run);

// Of these, the ones whose commit is at no remote, as the run's worktree tells.
Result<std::vector<fs::path>> unpublishedSubmodules(const Context& context, const RunRecord& run);

inline constexpr ErrorKind incompleteSubmodule{"incomplete submodule"};

// Copies unpublished commits into the user's own submodules, or into the repository itself where one isn't checked out,
// as "refs/pelora-agent/kept/<run>/<commit>". They stay until a branch or tag has them. If an agent has left only a
// part of a repository, its commits can't be kept: this fails with incompleteSubmodule then, but keeps all others.
Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree);

}  // namespace pelora::agents

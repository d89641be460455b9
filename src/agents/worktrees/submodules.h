#pragma once

#include "agents/worktrees/run_record.h"
#include "base/context.h"
#include "base/files.h"

// Work in the submodules of a worktree. It lies there alone: the branch has nothing of it but the number of a commit.
namespace pelora::agents {

// Those that are checked out, by their paths, and those within them. Git itself tells, as an agent may hide one from
// who only looks around.
std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree);

// All, with those that aren't checked out, of what `git ls-files -z --stage` has told.
std::vector<fs::path> submodulesAmong(const std::vector<std::string_view>& entries);

// Whether some have been there, perhaps with work that would be lost with the worktree.
bool hasSubmodules(const Context& context, const fs::path& worktree);

// Those of which the run's branch has another commit than its base, or which it adds, as the run's repository has it.
Result<std::vector<fs::path>> submodulesChangedBy(const Context& context, const RunRecord& run);

// Those of which the run's branch needs a commit that its agent has made and no remote has, by the copies in the run's
// worktree.
Result<std::vector<fs::path>> unpublishedSubmodules(const Context& context, const RunRecord& run);

// What the user can do about commits of submodules that the run's branch needs and no remote has: commands, a line
// each.
std::string howToPublishSubmodules(const Context& context, const RunRecord& run);

inline constexpr ErrorKind incompleteSubmodule{"incomplete submodule"};

// Takes the commits at which they stand and that nobody else has over into the user's own submodules, or into the
// repository where one isn't checked out: "refs/pelora-agent/kept/<run>/<commit>". The run's branch needs them, so they
// stay until a branch or tag has them there, too. Fails with incompleteSubmodule, but keeps all others, where an agent
// has fetched or left only a part of a repository: its commits can't ever be kept.
Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree);

}  // namespace pelora::agents

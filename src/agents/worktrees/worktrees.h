#pragma once

#include "agents/worktrees/run_record.h"
#include "bridge/bridge.h"

// The worktrees in which runs work. They lie in the bridge's data folder and belong to the user's repository, which
// keeps all that was ever committed there.
namespace pelora::agents {

fs::path worktreesFolder(const Config& config);

// A new one for the run alone, with its branch, which begins at its base branch. A branch that had the name is
// replaced; its commits are kept.
Result<fs::path> setupWorktree(Bridge& bridge, const Context& context, const RunRecord& run);

// Makes one in `place`; `branch` is what `git worktree add` is told about it. What lay there is moved away.
Result<> makeWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                      const std::vector<std::string>& branch);

// Lends a worktree what builds need, where the user's checkout has more by now.
void lendDependencies(const Context& context, const RunRecord& run, const fs::path& worktree);

// Drops a repository's memory of a worktree whose folder has gone. One that is there goes with all it holds.
void deleteWorktree(const Context& context, const fs::path& repository, const fs::path& worktree);

// Where git keeps what belongs to a worktree alone, as the worktree itself tells.
Result<fs::path> gitFolderOf(const fs::path& worktree);

// Whether the folder still is a worktree of the run's repository. Agents delete its `.git` or write another place into
// it; where that can be mended, it is.
bool isWorktree(const Context& context, const RunRecord& run, const fs::path& folder);

}  // namespace pelora::agents

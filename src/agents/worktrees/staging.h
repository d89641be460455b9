#pragma once

#include <set>

#include "agents/repositories/git_command.h"
#include "agents/run_record.h"
#include "agents/worktrees/lost_references.h"
#include "base/context.h"
#include "base/files.h"

// Stages what an agent has left, for the next commit.
namespace pelora::agents {

// The agent has left something half done that it can finish itself: a rebase, conflicts, a checkout without a branch.
inline constexpr ErrorKind unfinished{"unfinished"};

// The state of a checkout after an agent's turn. Nobody works there until it is committed, so it is read once.
struct LeftFiles {
  GitFolder folder;
  Head head = {};
  std::set<fs::path> repositories = {};  // submodules, and others that lie there
  std::vector<fs::path> pipes = {};      // at which git would wait for ever
  std::string hidden = {};               // files whose changes git was told to overlook, each with "\0" after it
  fs::path strayFiles = {};              // the submodule whose folder has files, but no repository
  bool hasConflicts = false;
};
Result<LeftFiles> readLeftFiles(const Context& context, const fs::path& checkout);

// Who has worked in a worktree since its last commit. Of new files that the project's commands have made, all binary
// ones stay out of this commit and all later ones, and of a build's agent those that a compiler has made. Of commands
// that nobody has named, all do.
enum class Workers { agent, commands, guesses };

// Stages everything in a run's own worktree. After an error, as much as possible is staged.
Result<> stageInWorktree(const Context& context, const RunRecord& run, const LeftFiles& left, Workers workers);

// The same in the user's checkout, without what was there before the run.
Result<> stageInCheckout(const Context& context, const RunRecord& run, const LeftFiles& left,
                         const RepositoryBefore& before);

// The new files that stay out of a worktree's commits, each followed by "\0".
std::string leftOutOf(const fs::path& worktree);

// Whether the worktree has uncommitted changes, except for files that stay out. True if git fails.
bool hasUncommittedFiles(const Context& context, const fs::path& worktree);

// Whether an uncommitted file was changed after that time. True if git fails.
bool hasChangedSince(const Context& context, const fs::path& checkout, Time time);

// When the file was last changed or moved; unset if there is none.
Time changeTime(const fs::path& file);

// Whether a commit would conclude a merge or the like that is under way.
bool isMerging(const LeftFiles& left);

}  // namespace pelora::agents

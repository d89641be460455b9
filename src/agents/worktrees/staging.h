#pragma once

#include <set>

#include "agents/repositories/git_command.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/run_record.h"
#include "base/context.h"
#include "base/files.h"

// Hands to git what an agent has left, for the next commit.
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

// All of it, or as much as git takes when that fails. The worktree is the run's own.
Result<> stageInWorktree(const Context& context, const RunRecord& run, const LeftFiles& left);

// The same in the user's checkout, where they work beside the agent: but for what was there before the run.
Result<> stageInCheckout(const Context& context, const RunRecord& run, const LeftFiles& left,
                         const RepositoryBefore& before);

// Keeps out of this commit and all later ones what is new in the worktree and binary. For when only the project's own
// commands have worked there since the last one: they have built it.
Result<> leaveOutBuilt(const Context& context, const fs::path& worktree);

// Whether the worktree has what no commit has, but for what was left out so, or git can't tell.
bool hasLeftFiles(const Context& context, const fs::path& worktree);

// Whether something there that isn't committed has changed after that time, or git can't tell.
bool hasChangedSince(const Context& context, const fs::path& checkout, Time time);

// When a file there was last changed, or moved to its place; unset when nothing is there.
Time changeTime(const fs::path& file);

// Whether a commit would conclude what the user is in the middle of there.
bool isMerging(const LeftFiles& left);

}  // namespace pelora::agents

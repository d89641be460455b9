#pragma once

#include "base/process.h"

namespace pelora::agents {

// All worktrees of a repository have one list of stashes. Agents check with `git stash && npm test; git stash pop`,
// which would bring them what the user or another agent has put aside. So a `git` of ours stands first on their PATH,
// by which each worktree in this folder has a list of its own: refs/worktree/stash.
Result<> giveOwnStashes(Environment& agent, const fs::path& worktrees);

}  // namespace pelora::agents

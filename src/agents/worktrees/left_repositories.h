#pragma once

#include "base/context.h"
#include "base/files.h"

namespace pelora::agents {

// Takes from all repositories within a worktree what names programs: hooks, and most settings. Git looks into some of
// them at a mere `git status`. What an agent has left there from within its sandbox would be started outside of it, by
// the next agent or the user. Submodules that lie in the user's repository stay as they are: no sandbox lets it write
// there. Git would also take the project's own folder for a repository where that has what one consists of.
void disarmRepositories(const Context& context, const fs::path& worktree, const fs::path& project);

}  // namespace pelora::agents

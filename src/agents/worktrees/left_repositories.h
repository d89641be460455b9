#pragma once

#include "base/context.h"
#include "base/files.h"

namespace pelora::agents {

// Removes hooks, and settings that name programs, from all repositories within a worktree. Even `git status` looks into
// some of them: what an agent has left there from within its sandbox would be started outside of it, by the next agent
// or the user. Submodules whose git folder lies in the user's repository stay as they are, since no sandbox can write
// there. Also, the project's own folder must not pass for a bare repository.
//
// `isShutIn`: the agent has seen nothing else of this machine. By links it could have git fetch commits of the user's
// other repositories into this one, for the next agent to read. So none leads out.
void disarmRepositories(const Context& context, const fs::path& worktree, const fs::path& project, bool isShutIn);

}  // namespace pelora::agents

#pragma once

#include "agents/repositories/git_command.h"

namespace pelora::agents {

// Settings for git commands that read or write files. Git runs the filters that the user's settings name, such as
// "python -m nbstripout", at the top of the folder with the files: in an agent's worktree they would take the agent's
// programs and modules. With these they run in the user's own checkout instead, each as the user has it there.
// Extensions of git, such as Git LFS, stay where they are: they look at the file itself, and take no code from there.
std::vector<std::string> filtersOfTheUser(const Context& context, const fs::path& folder);

}  // namespace pelora::agents

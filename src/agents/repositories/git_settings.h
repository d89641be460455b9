#pragma once

#include "agents/repositories/git_command.h"

namespace pelora::agents {

// Settings for git commands in a folder, by which they run the programs that the user's own settings name, and nothing
// that an agent may have put in their place.
//
// Git runs filters, such as "python -m nbstripout", at the top of the folder with the files: in an agent's worktree
// they would take the agent's programs and modules. With these they run in the user's own checkout instead, each as the
// user has it there. Extensions of git, such as Git LFS, stay where they are: they look at the file itself, and take no
// code from there.
//
// Once an agent has worked in that checkout, too, what lies there counts as the user's only where nothing has changed
// since. Filters that need none of it run elsewhere.
std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder);

// To be told before an agent works in the checkout itself. The repository remembers the first time.
void noteAgentIn(const Context& context, const fs::path& checkout);
bool hasHadAgent(const Context& context, const fs::path& checkout);

}  // namespace pelora::agents

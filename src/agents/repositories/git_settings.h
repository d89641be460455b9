#pragma once

#include "agents/repositories/git_command.h"

namespace pelora::agents {

// Settings for git commands in a folder, by which they run the programs that the user's own settings name, and nothing
// that an agent may have put in their place.
//
// Git runs filters, such as "python -m nbstripout", at the top of the folder with the files: in an agent's worktree
// they would take the agent's programs and modules. With these they run in the user's own checkout instead. What may be
// an agent's there, too, doesn't run, and git refuses the file. It also does when a filter fails that names files of
// the project, as the checkout may lack them. Others fail for the user, too, and git takes the file as it is.
//
// Extensions of git, such as Git LFS, stay where they are: they look at the file itself, and take no code from there.
std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder);

// Fails when the hooks, which run at a push, lie in the checkout and may be an agent's.
Result<> checkHooks(const Context& context, const fs::path& folder);

// Files and folders in the checkout that its filters and hooks are, or use.
std::vector<fs::path> programsIn(const Context& context, const fs::path& checkout);

// To be told where the user works: it may be a worktree, and bare repositories have no other checkout.
Result<> noteCheckout(const Context& context, const fs::path& checkout);

// By arguments for `git config`. Another git may be changing the settings, too, so it is tried for a second.
Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change);

}  // namespace pelora::agents

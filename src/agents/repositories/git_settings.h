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
// Once agents have worked in that checkout, too, what has changed there meanwhile may be theirs. Git refuses files
// whose filter takes any of it. Filters that need nothing from there run elsewhere.
std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder);

// Fails when the hooks, which run at a push, lie in the checkout and may be an agent's.
Result<> checkHooks(const Context& context, const fs::path& folder);

// To be told before an agent works in the checkout itself, and when it has ended. The repository remembers the times;
// `since` is in seconds.
Result<> noteAgentIn(const Context& context, const fs::path& checkout, std::int64_t since);
Result<> noteAgentGone(const Context& context, const fs::path& checkout, std::int64_t since);
bool hasHadAgent(const Context& context, const fs::path& checkout);

// By arguments for `git config`. Another git may be changing the settings, too, so it is tried for a second.
Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change);

}  // namespace pelora::agents

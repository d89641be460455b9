#pragma once

#include <map>

#include "agents/repositories/git_command.h"

namespace pelora::agents {

// Settings for git commands in a folder, so that filters run in the user's own checkout.
//
// Git starts filters, such as "python -m nbstripout", at the top of the worktree. In an agent's worktree they would
// load the agent's programs and modules. But the user's checkout may be on a branch that lacks the filter's script, and
// git would commit a file unfiltered, with secrets in it. So for worktrees such a filter is required, unless the user's
// settings say otherwise.
//
// Extensions of git, such as Git LFS, run where they are: they load no code from the worktree.
std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder);

// Notes where the user works, for settingsOfTheUser(). That may be a worktree, and a bare repository has no checkout of
// its own.
Result<> noteCheckout(const Context& context, const fs::path& checkout);

// Runs `git config` with these arguments. Tries for a second, as another git may hold the lock.
Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change);

// Names of settings by their section: {"remote", "fetch url"}.
using SettingNames = std::map<std::string_view, std::string_view>;

// Settings of the section "core" that git needs to read a repository, wherever that lies.
inline constexpr std::string_view coreFormat =
    "bare logallrefupdates repositoryformatversion sparsecheckout sparsecheckoutcone";

// The content of a settings file, reduced to these names. Other settings may start programs or hold passwords.
std::string settingsAmong(const Context& context, const fs::path& file, const SettingNames& wanted);

}  // namespace pelora::agents

#pragma once

#include <map>

#include "agents/repositories/git_command.h"

namespace pelora::agents {

// Settings for git commands in a folder, by which they run the filters that the user's own settings name.
//
// Git runs filters, such as "python -m nbstripout", at the top of the folder with the files: in an agent's worktree
// they would take the agent's programs and modules. With these they run in the user's own checkout instead. That may be
// on a branch that lacks a filter's script, and git would take a file as it is, with the secrets that were to stay out:
// for a worktree such a filter is required, unless the user's settings say whether it is.
//
// Extensions of git, such as Git LFS, stay where they are: they look at the file itself, and take no code from there.
std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder);

// To be told where the user works: it may be a worktree, and bare repositories have no other checkout.
Result<> noteCheckout(const Context& context, const fs::path& checkout);

// By arguments for `git config`. Another git may be changing the settings, too, so it is tried for a second.
Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change);

// Names of settings by their section: {"remote", "fetch url"}.
using SettingNames = std::map<std::string_view, std::string_view>;

// Of the core section, what git must know to understand a repository.
inline constexpr std::string_view coreFormat =
    "autocrlf bare eol filemode ignorecase logallrefupdates precomposeunicode repositoryformatversion sparsecheckout "
    "sparsecheckoutcone symlinks";

// A file of git's settings, written anew with only these. Others may name programs or hold passwords.
std::string settingsAmong(const Context& context, const fs::path& file, const SettingNames& wanted);

}  // namespace pelora::agents

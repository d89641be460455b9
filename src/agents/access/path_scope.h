#pragma once

#include <string>
#include <string_view>

// Where the paths that agents name lead to, told by their text alone.
namespace pelora::agents {

using PathScope = std::string;  // "inside-worktree", "outside-worktree", "secrets"

// Without a worktree everything is outside.
PathScope classifyPath(std::string_view path, std::string_view worktreeDir);
bool liesInside(std::string_view path, std::string_view worktreeDir);

// Whether a text, such as a path or a command, names keys or sign-ins.
bool looksSecret(std::string_view text);

// The same for a pattern, such as "**/id_*". One that fits nearly every name doesn't count.
bool looksForSecrets(std::string_view pattern);

// Whether keys or sign-ins of this user lie somewhere below a folder, under names that fit the pattern, if any.
bool holdsSecrets(std::string_view folder, std::string_view names = {});

}  // namespace pelora::agents

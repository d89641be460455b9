#pragma once

#include <string>
#include <string_view>

// Where the paths that agents name lead to.
namespace pelora::agents {

using PathScope = std::string;  // "inside-worktree", "outside-worktree", "secrets"

// What is done with a path. Only a change is looked at on the disk: it goes where links lead.
enum class PathUse { read, write };

// Without a worktree everything is outside, and so are changes of git's own files.
PathScope classifyPath(std::string_view path, std::string_view worktreeDir, PathUse use = PathUse::read);
bool liesInside(std::string_view path, std::string_view worktreeDir, PathUse use = PathUse::read);

// Where a change of that path goes, by the name that the place has without links.
std::string changedPlace(std::string_view path, std::string_view worktreeDir);

// Whether a path names keys or sign-ins.
bool looksSecret(std::string_view path);

// The same for a pattern, such as "**/id_*". One that fits nearly every name doesn't count.
bool looksForSecrets(std::string_view pattern);

// Whether keys or sign-ins of this user lie somewhere below a folder, under names that fit the pattern, if any.
bool holdsSecrets(std::string_view folder, std::string_view names = {});

}  // namespace pelora::agents

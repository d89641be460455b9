#pragma once

#include <string>
#include <string_view>

#include "base/names.h"

// Where the paths that agents name lead to.
namespace pelora::agents {

enum class PathScope { inside, outside, secrets, unknown };  // from harmless to delicate; "unknown" only in rules
constexpr auto namesOf(PathScope) { return names("inside-worktree", "outside-worktree", "secrets", "unknown"); }

// What is done with a path. Links on the disk are only followed for a change.
enum class PathUse { read, write };

// Without a worktree everything is outside, and so are changes of git's own files.
PathScope classifyPath(std::string_view path, std::string_view worktreeDir, PathUse use = PathUse::read);
bool liesInside(std::string_view path, std::string_view worktreeDir, PathUse use = PathUse::read);

// The file that a change of that path changes, behind all links.
std::string changedPlace(std::string_view path, std::string_view worktreeDir);

// Whether a path names keys or sign-ins.
bool looksSecret(std::string_view path);

// Whether a pattern is made for such names: "**/id_*" is, "*" isn't.
bool looksForSecrets(std::string_view pattern);

// Whether keys or sign-ins of this user lie somewhere below a folder, under names that fit the pattern, if any.
bool holdsSecrets(std::string_view folder, std::string_view names = {});

}  // namespace pelora::agents

#pragma once

#include <string>
#include <vector>

#include "agents/worktrees/project_commands.h"
#include "base/files.h"

// What builds need and git ignores: node_modules, vendor and the like. A new worktree has none of it. It gets a copy of
// that of the user's checkout, so that an agent can build at once, and change it as it likes.
namespace pelora::agents {

// The folders of packages in a user's checkout. Others that only bear such a name hold their own work, and git doesn't
// ignore them.
struct PackageFolders {
  fs::path checkout;
  std::vector<fs::path> folders;  // below it
};
PackageFolders ignoredDepsOf(const Context& context, const fs::path& workspace);

// Makes those that `worktree` lacks. Git sees nothing of them there. Returns those for which the disk has no room: the
// user keeps 2 GiB of it.
std::vector<fs::path> copyIgnoredDeps(const Context& context, const PackageFolders& users, const fs::path& worktree);

// The folders below it, and links, whose names say that they hold packages or what was built.
std::vector<fs::path> dependenciesIn(const fs::path& folder);

// What git ignores there and no tool makes again, such as somebody's settings: files and folders, as paths below it.
Result<std::vector<fs::path>> ignoredWorkIn(const Context& context, const fs::path& worktree);

// What git goes by in a folder, as paths below it.
struct GitFiles {
  std::vector<fs::path> repositories;  // others that lie there
  std::vector<fs::path> pipes;         // in the place of files such as ".gitignore", at which it would wait for ever
};
GitFiles gitFilesIn(const fs::path& folder);

// Where the project of `workspace` lies in a worktree: it may be a folder of its repository.
fs::path projectIn(const Context& context, const fs::path& workspace, const fs::path& worktree);

// Whether the user's checkout has other dependencies than the base, a branch or what baseOf() gives. Git looks at each
// file for this.
bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base);

// How the packages are installed that a worktree wants then: for the project of the user's checkout or, when that says
// nothing about packages, for the whole of it. The line is empty when nothing there does.
struct InstallCommand {
  std::string line;
  fs::path folder;
};
InstallCommand installCommandFor(const Context& context, const fs::path& source, const fs::path& worktree);

// Whether the commits since the base, which is named as git knows it, ask for other dependencies.
bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base);

}  // namespace pelora::agents

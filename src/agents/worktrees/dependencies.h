#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/files.h"

// What builds need and git ignores: node_modules, vendor and the like. A new worktree has none of it. It borrows that
// of the user's checkout, so that an agent can build at once, and gets its own where the two differ.
namespace pelora::agents {

// What a checkout can lend. Folders that only bear such a name hold the user's own work, and git doesn't ignore them.
struct LentFolders {
  fs::path checkout;
  std::vector<fs::path> folders;  // below it
};
LentFolders ignoredDepsOf(const Context& context, const fs::path& workspace);

// Makes those that `worktree` lacks, with links to the packages in them. Git sees nothing of them there.
void linkIgnoredDeps(const LentFolders& lent, const fs::path& worktree);

// Whether git ignores files there that no tool makes again, such as somebody's settings.
bool hasIgnoredWork(const Context& context, const fs::path& worktree);

// Other repositories within a folder, by their paths below it.
std::vector<fs::path> repositoriesIn(const fs::path& folder);

struct Installation {
  std::string command, output;  // no command: there was nothing to do
  bool ok = true;
};

// Whether the user's checkout has other dependencies than the base, a branch or what baseOf() gives. Git looks at each
// file for this.
bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base);

// Empty when nothing there says which packages it wants.
std::string installCommandFor(const fs::path& worktree);

// Installs what the worktree needs in that case.
Installation prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree);

// Whether the commits since the base ask for other dependencies.
bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base);

}  // namespace pelora::agents

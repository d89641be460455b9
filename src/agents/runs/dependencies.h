#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/files.h"

// What builds need and git ignores: node_modules, target and the like. A new worktree has none of it. It borrows that
// of the user's checkout by links, so that an agent can build at once, and gets its own where the two differ.
namespace pelora::agents {

// Found in one walk, as paths below the folder. Neither is entered.
struct Landmarks {
  std::vector<fs::path> dependencies;  // folders, and links, with such a name
  std::vector<fs::path> repositories;  // others that lie within this one
};
Landmarks landmarksOf(const fs::path& folder);

// What the user's checkout can lend.
struct LentFolder {
  fs::path path;  // below the checkout
  bool isIgnored = false;
};
std::vector<LentFolder> ignoredDepsOf(const Context& context, const fs::path& source);

// Links what `worktree` lacks. Returns what must be hidden from git there, as lines of its exclude file.
std::vector<std::string> linkIgnoredDeps(const std::vector<LentFolder>& dependencies, const fs::path& source,
                                         const fs::path& worktree);

// Of these dependencies the links to those of `source`.
std::vector<fs::path> borrowed(const std::vector<fs::path>& dependencies, const fs::path& source,
                               const fs::path& worktree);

struct Installation {
  std::string command, output;  // no command: there was nothing to do
  bool ok = true;
};

// Whether the user's checkout has other dependencies than the base branch. Git looks at each file for this.
bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base);

// Installs what the worktree needs in that case.
Installation prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree);

// Whether the commits since the base branch ask for other dependencies.
bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base);

}  // namespace pelora::agents

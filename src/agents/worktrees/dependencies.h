#pragma once

#include <string>
#include <vector>

#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/python_environment.h"
#include "base/files.h"

// What builds need and git ignores: packages, such as node_modules, settings, such as ".env", and data. A new worktree
// gets copies of those in the user's checkout, so that an agent can build at once and change them.
//
// All comes whole and in the same way, but for what was built from the checkout's own code: an agent's tests would run
// that. Only packages may be large.
namespace pelora::agents {

// What git ignores in a checkout, as paths below it.
struct PackageFolders {
  fs::path checkout;
  std::vector<fs::path> folders;        // of packages, or build output
  std::vector<fs::path> others;         // as of ignoredWorkIn()
  std::vector<Copy> environments = {};  // of Python, which lie elsewhere; each belongs to a folder below the checkout
};
PackageFolders ignoredDepsOf(const Context& context, const fs::path& workspace,
                             const fs::path& activePython = activePythonEnvironment());

// Copies those that `worktree` lacks, packages hidden from git. Returns what isn't there: packages when the disk is
// nearly full, as 1 GiB stays free, and others that are large.
std::vector<fs::path> copyIgnoredDeps(const Context& context, const PackageFolders& users, const fs::path& worktree);

// Ignored files and folders that no tool can make again, such as settings, as paths below the worktree.
Result<std::vector<fs::path>> ignoredWorkIn(const Context& context, const fs::path& worktree);

// Whether a link that an agent has made leads out of the worktree.
bool leadsOut(const fs::path& worktree, const fs::path& below);

// What may mislead git in a folder, as paths below it.
struct GitFiles {
  std::vector<fs::path> repositories;  // others that lie there
  std::vector<fs::path> pipes;         // in the place of files such as ".gitignore", at which it would wait for ever
};
GitFiles gitFilesIn(const fs::path& folder);

// The folder in the worktree that corresponds to `workspace`, which may be a part of its repository.
fs::path projectIn(const Context& context, const fs::path& workspace, const fs::path& worktree);

// Whether the manifests of packages in the user's checkout differ from those of the base, a branch or the result of
// baseOf(). Slow in large repositories.
bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base);

// The command that installs the packages of the project and of folders in it, such as "web", or, if it has none, those
// of the whole worktree; an empty line if that has none either. Unless the agent has changed which ones are wanted, a
// new lock file would pass for its work. Leaves out what the machine lacks the program for: who has it in containers or
// development shells only leaves that to the agent.
struct InstallCommand {
  std::string line;  // for people
  fs::path folder;
  std::string script;
};
InstallCommand installCommandFor(const Context& context, const fs::path& source, const fs::path& worktree,
                                 bool mayWriteLists = true);
ShellOutcome install(const Context& context, const InstallCommand& command);

// Whether commits since the base, any revision, have changed the manifests of packages.
bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base);

}  // namespace pelora::agents

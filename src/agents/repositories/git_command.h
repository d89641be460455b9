#pragma once

#include <string>
#include <vector>

#include "base/process.h"

// Git for the work of agents. It asks nobody for a password, runs hooks at a push only, and doesn't enter repositories
// that lie among the files, as an agent can make them.
//
// The settings of a repository can name programs that git starts. So commands are only for the user's repositories and,
// after checkWorktree(), for the worktrees of runs. In any other repository within a worktree only "rev-parse",
// "rev-list", "for-each-ref" and "cat-file" are safe.
namespace pelora::agents {

// Runs git in `folder`, to its end. `overrides` are variables that take the place of this process's own, in whatever
// case their names are written.
Finished gitRun(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                const Variables& overrides = {}, std::string_view input = {});

// A folder with the settings that git needs there (settingsOfTheUser), read once for several commands. Those that only
// look at commits need none.
struct GitFolder {
  fs::path path;
  std::vector<std::string> settings = {};
};
GitFolder openFolder(const Context& context, const fs::path& folder);
Finished gitRun(const Context& context, const GitFolder& folder, std::vector<std::string> arguments,
                const Variables& overrides = {}, std::string_view input = {});

// For commands that change the files of a checkout: they go on when `context` ends. Half of another branch's files
// would pass for somebody's changes.
Context untilDone(const Context& context);

// All that git had to say, for messages; of one that failed in silence, how it ended.
std::string gitWords(const Finished& finished);

// The same as a result: its output without white space around it, or an error with its words.
Result<std::string> answerOf(const Finished& finished);

// For messages with the words after a colon: "exit status 128: fatal: unable to write new index file".
Result<> successOf(const Finished& finished);

// What git answers, without white space around it. The error has git's own words:
//   auto added = TRY_IN("git worktree add", gitAnswer(context, folder, {"worktree", "add", …}));
//   "git worktree add: exit status 128 (fatal: invalid reference: main)"
Result<std::string> gitAnswer(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                              const Variables& overrides = {}, std::string_view input = {});

// What git lists with "-z".
std::vector<std::string_view> listedNames(std::string_view output);

// Fails when no branch is checked out.
Result<std::string> gitCurrentBranch(const Context& context, const fs::path& folder);

// What is checked out in a folder.
struct Head {
  fs::path ownFolder, commonFolder;  // git's own: for this checkout, and for all of the repository
  std::string branch;                // empty when none is
  bool isInRebase = false;  // of that branch. A conflict or a wish of the user has interrupted it; git has none then
};
Result<Head> headOf(const Context& context, const fs::path& folder);

// The branch that is being rebased there; else empty.
std::string branchInRebase(const Context& context, const fs::path& folder);

// The top folder of the repository in which `folder` lies: people also have agents work on a part of one.
fs::path checkoutOf(const Context& context, const fs::path& folder);

// What isn't committed, as `git status --porcelain` lists it. Changes within submodules don't count: git would start
// what their settings name. With `besideSubmodules`, neither does a submodule at another commit, which a switch of
// branches leaves as it is.
Result<std::string> uncommittedChanges(const Context& context, const fs::path& folder, bool besideSubmodules = false);

// Hides files or folders from git, in the user's checkout and all worktrees of its repository.
Result<> excludeFromGit(const Context& context, const fs::path& worktree, const std::string& entry);

// Whether agents can work there: it must be a folder.
Result<> validateWorkspace(const fs::path& workspace);

// Whether both are one folder, by their names or on the disk. Letter case doesn't count.
bool sameWorkspacePath(const fs::path& left, const fs::path& right);

}  // namespace pelora::agents

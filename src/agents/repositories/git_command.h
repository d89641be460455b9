#pragma once

#include <string>
#include <vector>

#include "base/process.h"

// Git for the work of agents, which asks nobody for a password. A repository comes from anywhere, and agents write into
// it: none of its hooks runs but at a push, and no repository among its files, as an agent can make one, has a say in
// what git does.
//
// The settings of a repository name programs, as Git LFS needs it. So commands work only in those of the user: in the
// worktree of a run once checkWorktree() has found it to be one. In any other repository that lies there, only
// "rev-parse", "rev-list", "for-each-ref" and "cat-file" are safe.
namespace pelora::agents {

// Runs git in `folder`, to its end. `overrides` are variables that take the place of this process's own, in whatever
// case their names are written.
Finished gitRun(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                const Variables& overrides = {}, std::string_view input = {});

// A folder in which nobody else works for the moment: what git has to be told there is read once for several commands
// (settingsOfTheUser). Those that only look at commits need none.
struct GitFolder {
  fs::path path;
  std::vector<std::string> settings = {};
};
GitFolder openFolder(const Context& context, const fs::path& folder);
Finished gitRun(const Context& context, const GitFolder& folder, std::vector<std::string> arguments,
                const Variables& overrides = {}, std::string_view input = {});

// For commands that change the files of a checkout: they go on when `context` ends. What is half another branch would
// pass for somebody's work.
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

// What no commit has, in git's short form; empty for nothing. Whatever the user's settings hide from `git status`
// counts, but for changes within submodules: their own settings would name programs that run for the answer.
// Switching branches leaves submodules where they are, so that `besideSubmodules` tells what it could harm.
Result<std::string> uncommittedChanges(const Context& context, const fs::path& folder, bool besideSubmodules = false);

// Hides files or folders from git, in the user's checkout and all worktrees of its repository.
Result<> excludeFromGit(const Context& context, const fs::path& worktree, const std::string& entry);

// Whether agents can work there: it must be a folder.
Result<> validateWorkspace(const fs::path& workspace);

// Whether both are one folder, by their names or on the disk. Letter case doesn't count.
bool sameWorkspacePath(const fs::path& left, const fs::path& right);

}  // namespace pelora::agents

#pragma once

#include <string>
#include <vector>

#include "base/process.h"

// Git for the work of agents. It asks nobody for a password, runs no hooks, and doesn't enter repositories
// that lie among the files, as an agent can make them.
//
// The settings of a repository can name programs that git starts. So commands are only for the user's repositories and,
// after checkWorktree(), for the worktrees of runs. In any other repository within a worktree only "rev-parse",
// "rev-list", "for-each-ref" and "cat-file" are safe.
namespace pelora::agents {

// For git here and in the agents' hands. It takes no folder for a repository that isn't named ".git". And branches and
// what they name are on the disk at once: one that a power cut has left empty would keep git from fetching ever again.
// Messages come in UTF-8, whatever the user's terminal writes.
inline constexpr auto gitSettings = {"safe.bareRepository=explicit", "core.fsync=loose-object,reference",
                                     "core.fsyncMethod=batch", "i18n.commitEncoding=UTF-8"};

// Runs git in `folder`. `overrides` replace variables of this process, whose names may differ in case.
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
                const Variables& overrides = {}, std::string_view input = {}, Child::Handlers handlers = {});

// For commands that change the files of a checkout: they go on when `context` ends. Half of another branch's files
// would pass for somebody's changes.
Context uninterrupted(const Context& context);

// Git's output for messages; if it failed silently, its exit status.
std::string gitWords(const Finished& finished);

// The output without white space around it, or an error with git's words in brackets.
Result<std::string> answerOf(const Finished& finished);

// An error with git's words after a colon: "exit status 128: fatal: unable to write new index file".
Result<> successOf(const Finished& finished);

// What git answers, without white space around it. The error has git's own words:
//   auto added = TRY_IN("git worktree add", gitAnswer(context, folder, {"worktree", "add", …}));
//   "git worktree add: exit status 128 (fatal: invalid reference: main)"
Result<std::string> gitAnswer(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                              const Variables& overrides = {}, std::string_view input = {});

// The entries of a list that git prints with "-z".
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

// The branch that is being rebased there, or "".
std::string branchInRebase(const Context& context, const fs::path& folder);

// The top folder of the repository that `folder` belongs to. A project may be a part of a repository.
fs::path checkoutOf(const Context& context, const fs::path& folder);

// What isn't committed, as `git status --porcelain` lists it. Changes within submodules don't count: git would start
// what their settings name. With `besideSubmodules`, neither does a submodule at another commit, which a switch of
// branches leaves as it is.
Result<std::string> uncommittedChanges(const Context& context, const fs::path& folder, bool besideSubmodules = false);

// To be called once git has made a checkout, before anybody works there. Git compares the content of files as new as
// its index, and where they have other line ends than `.gitattributes` ask for, it takes them for changed. An agent's
// commit would change hundreds of them, of which the user's `git status` says nothing.
void settleCheckout(const Context& context, const GitFolder& folder);

// Has git ignore these entries, in the user's checkout and all worktrees of its repository.
Result<> excludeFromGit(const Context& context, const fs::path& worktree, std::vector<std::string> entries);

// Fails unless it is a folder.
Result<> validateWorkspace(const fs::path& workspace);

// Whether both paths lead to the same folder. Letter case doesn't count.
bool sameWorkspacePath(const fs::path& left, const fs::path& right);

}  // namespace pelora::agents

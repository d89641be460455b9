#pragma once

#include <functional>
#include <string>

#include "agents/repositories/git_command.h"

// The clones of remote repositories that the bridge keeps.
namespace pelora::agents {

// Whether an agent works in the checkout itself.
using IsCheckoutBusy = std::function<bool(const fs::path& checkout)>;

struct Clone {
  fs::path root;     // exists
  std::string name;  // of its folder there, unless that has another repository's
  std::string url;
  Variables credentials = {};  // for git

  // Checks out the remote's default branch when none is named, and leaves a branch on which the user has work of his
  // own as it is. Otherwise the clone keeps its branch, and fails when both have diverged.
  bool follows = false;

  std::string (*words)(const Finished& git) = gitWords;  // of git's, in an error
};

// Stands for the remote's default branch, whatever its name.
inline constexpr std::string_view defaultBranch = "HEAD";

// The branch can't be checked out because of local changes or an agent at work. All is fetched, though.
inline constexpr ErrorKind inTheWay{"in the way"};

// Clones the repository or fetches it, and checks out `branch` unless that is empty. A tag or the number of a commit is
// only fetched. Returns the folder. Fails rather than lose local changes, and while an agent works in the clone itself.
// Calls for the same repository wait for each other.
Result<fs::path> upToDate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const Clone& clone,
                          const std::string& branch);

// Into the user's own repository. Branches that the remote has deleted stay there: nothing else may have their commits.
Finished fetchFrom(const Context& context, const fs::path& repository, const std::string& remote,
                   const Variables& credentials);

// Uploads a branch's large files of Git LFS, to be called before the branch is pushed. LFS does so by a hook, which
// clones made without hooks lack.
Finished pushLargeFiles(const Context& context, const fs::path& repository, const std::string& remote,
                        const std::string& branch, const Variables& credentials = {});

}  // namespace pelora::agents

#pragma once

#include <functional>
#include <string>

#include "agents/repositories/git_command.h"

// The clones of remote repositories that the bridge keeps.
namespace pelora::agents {

// Whether an agent works in the user's own checkout there.
using IsCheckoutBusy = std::function<bool(const fs::path& checkout)>;

struct Clone {
  fs::path root;     // exists
  std::string name;  // of its folder there, unless that has another repository's
  std::string url;
  Variables credentials = {};  // for git

  // Does as the remote does: checks out its default branch when none is named, and takes its commits in the place of
  // others, which are kept under a name of their own. Else it keeps its branch, and fails where the two have parted.
  bool follows = false;

  std::string (*words)(const Finished& git) = gitWords;  // of git's, in an error
};

// What stands for the remote's default branch, whatever that is called.
inline constexpr std::string_view defaultBranch = "HEAD";

// The branch can't be checked out because of local changes or an agent at work. All is fetched, though.
inline constexpr ErrorKind inTheWay{"in the way"};

// Its folder, once it is there and has what the remote has now, with `branch` checked out unless that is empty. A tag
// or the number of a commit only has to be there. Nothing that somebody has changed there is lost: that fails instead,
// also while an agent works in the clone itself. One at a time for each repository.
Result<fs::path> upToDate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const Clone& clone,
                          const std::string& branch);

// From all remotes of a repository.
Finished fetchAll(const Context& context, const fs::path& repository, const Variables& credentials = {});

// Brings what Git LFS keeps of a branch to origin, before the branch itself. Its hook would do so, but isn't in clones
// that are made without hooks.
Finished pushLargeFiles(const Context& context, const fs::path& repository, const std::string& branch,
                        const Variables& credentials = {});

}  // namespace pelora::agents

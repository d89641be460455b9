#pragma once

#include <string>

#include "agents/repositories/clones.h"
#include "bridge/bridge.h"

// Clones of the repositories of the service's projects. The service issues a token for each use, which is stored
// nowhere.
namespace pelora::agents {

// For git: the proxy that leads to a repository's server, as a company's own may need none.
Variables wayTo(const Context& context, const std::string& url);

struct RepoAccess {
  std::string token, url;
  std::uint64_t projectID = 0, connectorID = 0;  // for which it was asked

  void members(auto&& json) {
    json("Token", token);
    json("RepoURL", url);
  }
};
// One of the ids may be 0.
Result<RepoAccess> fetchRepoToken(const Context& context, const Bridge& bridge, std::uint64_t projectID,
                                  std::uint64_t connectorID);

// Clones the repository into `root` or fetches it, and checks out the branch as the remote has it, or the default
// branch when `branch` is empty, which keeps commits of its own. Returns the folder. Fails rather than overwrite
// uncommitted changes, and while an agent works in the clone itself.
Result<fs::path> cloneOrUpdate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const fs::path& root,
                               const RepoAccess& repository, const std::string& branch);

// Variables by which git gets to a clone's origin, with a new token for its sign-in if it is such a one.
Result<Variables> signInFor(const Context& context, const Bridge& bridge, const fs::path& clone);

}  // namespace pelora::agents

#pragma once

#include <string>

#include "agents/repositories/clones.h"
#include "bridge/bridge.h"

// Clones of the repositories of the service's projects. The service lends a token for each use, which is written
// nowhere.
namespace pelora::agents {

struct RepoAccess {
  std::string token, url;
};
// One of the ids may be 0.
Result<RepoAccess> fetchRepoToken(const Context& context, const Bridge& bridge, std::uint64_t projectID,
                                  std::uint64_t connectorID);

// The folder of the repository's clone in `root`, made or brought up to date: the branch is checked out there as the
// remote has it now, or the remote's default branch when `branch` is empty. Fails rather than overwrite what isn't
// committed there, and while an agent works in the clone itself.
Result<fs::path> cloneOrUpdate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const fs::path& root,
                               const RepoAccess& repository, const std::string& branch);

}  // namespace pelora::agents

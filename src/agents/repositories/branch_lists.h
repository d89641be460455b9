#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/files.h"

// The branches that the user can choose from, newest first.
namespace pelora::agents {

struct RemoteBranches {
  std::vector<std::string> names;
  std::string defaultBranch;  // empty when the remote names none
};

// As the clone has last seen them at its origin.
Result<RemoteBranches> listRemoteBranches(const Context& context, const fs::path& clone);

// Those of the user's checkout and of its origin. Of two with one name the checkout's own counts.
Result<std::vector<std::string>> listWorkspaceBranches(const Context& context, const fs::path& checkout);

}  // namespace pelora::agents

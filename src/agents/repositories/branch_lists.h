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

// The branches of origin at the last fetch.
Result<RemoteBranches> listRemoteBranches(const Context& context, const fs::path& clone);

// Local branches and those of origin. Of two with the same name, the local one counts.
Result<std::vector<std::string>> listWorkspaceBranches(const Context& context, const fs::path& checkout);

}  // namespace pelora::agents

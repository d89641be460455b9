#pragma once

#include "base/files.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// For files of one turn that don't belong into the user's repository, such as pictures.
Result<TemporaryFolder> makeTurnFolder();

// For settings and sign-ins with which agents, their tools and containers start. It isn't in the system's temporary
// folder: there an agent can write from within its sandbox, and so would have programs started outside.
Result<TemporaryFolder> makeToolFolder(const Config& config);

// Removes the folders of both kinds that killed processes have left.
void removeLeftTurnFolders(const Config& config);

}  // namespace pelora::agents

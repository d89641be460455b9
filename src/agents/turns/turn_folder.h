#pragma once

#include "base/files.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// For what an agent needs in one turn and the user's repository must not hold: pictures and settings. It goes with its
// owner.
Result<TemporaryFolder> makeTurnFolder();

// The same for what its tools are told. They run outside the agent's sandbox, in which it can still write into the
// system's temporary folder.
Result<TemporaryFolder> makeToolFolder(const Config& config);

// Removes those that killed processes have left.
void removeLeftTurnFolders(const Config& config);

}  // namespace pelora::agents

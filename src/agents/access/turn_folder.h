#pragma once

#include "base/files.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// For what an agent looks at in one turn and the user's repository must not hold, such as pictures. It goes with its
// owner.
Result<TemporaryFolder> makeTurnFolder();

// The same for all by which agents, their tools and their containers start: settings, sign-ins. An agent can write into
// the system's temporary folder from within its sandbox, and would have programs started outside.
Result<TemporaryFolder> makeToolFolder(const Config& config);

// Removes those that killed processes have left.
void removeLeftTurnFolders(const Config& config);

}  // namespace pelora::agents

#pragma once

#include "base/files.h"

namespace pelora::agents {

// For what an agent needs in one turn and the user's repository must not hold: pictures, settings, the secrets of its
// tools. It goes with its owner.
Result<TemporaryFolder> makeTurnFolder();

// Removes those that killed processes have left.
void removeLeftTurnFolders();

}  // namespace pelora::agents

#pragma once

#include "base/files.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// For the files of one turn: pictures, and settings and sign-ins with which agents, their tools and containers start.
// It isn't in the system's temporary folder: there an agent can write from within its sandbox, and so would have
// programs started outside.
Result<TemporaryFolder> makeToolFolder(const Config& config);

// Removes those that killed processes have left.
void removeLeftTurnFolders(const Config& config);

// Where the worktrees of runs lie.
fs::path worktreesFolder(const Config& config);

}  // namespace pelora::agents

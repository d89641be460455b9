#pragma once

#include "agents/providers/setup_probe.h"

namespace pelora::agents {

// Opens a terminal window whose shell runs `line` first, and stays open for the user.
Result<> openTerminalWindow(Bridge& bridge, const Environment& environment, const std::string& line);

// Opens one for the agent's own sign-in, which the next set-up status sees.
Result<> openManagedProviderLogin(const Launcher& launcher, const ManagedExecutable& agent, const fs::path& folder);

}  // namespace pelora::agents

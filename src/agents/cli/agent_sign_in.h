#pragma once

#include "agents/cli/launcher.h"

namespace pelora::agents {

// Whether the agent's program is there and signed in. Takes up to 8 s; for a closer look see managedCLISetupStatus().
bool cliSignedIn(Launcher& launcher, const Context& context, std::string_view agent);

}  // namespace pelora::agents

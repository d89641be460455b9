#pragma once

#include "base/process.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder);

// With these variables, commands in a folder find the programs of its environment, or of that of its repository, as
// once it's activated. None when there is no environment. They are for an agent's commands only: it starts programs of
// its own outside of its sandbox, and could have put some there from within.
Variables pythonVariables(const fs::path& folder);

}  // namespace pelora::agents

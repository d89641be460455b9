#pragma once

#include "base/process.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder);

// That of a project's folder or else of its repository; empty when there is none.
fs::path pythonEnvironmentOf(const fs::path& folder);

// Has a program that works in the folder use it, as its script "activate" does. Returns the variables that this takes:
// none where there is no environment.
Variables activatePython(Environment& environment, const fs::path& folder);

}  // namespace pelora::agents

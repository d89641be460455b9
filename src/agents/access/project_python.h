#pragma once

#include "base/files.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder);

// That of a project's folder or else of its repository; empty when there is none.
fs::path pythonEnvironmentOf(const fs::path& folder);

// Tells an agent how to use it, behind other words; empty where there is none. It is never on an agent's PATH: a
// repository may bring a "git" or "node" there, which would run unasked, and for a mere question.
std::string pythonInstructions(const fs::path& folder);

}  // namespace pelora::agents

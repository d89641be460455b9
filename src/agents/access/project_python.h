#pragma once

#include "base/files.h"

namespace pelora::agents {

fs::path repositoryAround(fs::path folder);  // "/" when there is none

bool isPythonEnvironment(const fs::path& folder);

// That of a project's folder or else of its repository; empty when there is none.
fs::path pythonEnvironmentOf(const fs::path& folder);

// In the worktree: what the user's shell sets for the project alone, as a script of /bin/sh.
inline constexpr auto shellFolder = ".pelora-shell", shellVariables = ".pelora-shell/variables";
fs::path shellVariablesOf(const fs::path& folder);  // empty when there is none

// Tells an agent how to use both, behind other words; empty where there are none. They are never on an agent's PATH: a
// repository may bring a "git" or "node" there, which would run unasked, and for a mere question.
std::string environmentInstructions(const fs::path& folder);

}  // namespace pelora::agents

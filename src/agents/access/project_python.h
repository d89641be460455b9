#pragma once

#include "base/process.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder);

// That of a project's folder or else of its repository; empty when there is none.
fs::path pythonEnvironmentOf(const fs::path& folder);

// By which the project's commands use it, as its script "activate" has them do; none where there is no environment.
// Only for those that are agreed on or run in a sandbox: a repository may bring a "git" or "node" there, which claude,
// codex and opencode would run unasked, for themselves or for a mere question.
Variables pythonVariables(const fs::path& folder);

// For agents whose commands have no sandbox, in front of other words; empty where there is no environment.
std::string pythonInstructions(const fs::path& folder);

}  // namespace pelora::agents

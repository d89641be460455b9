#pragma once

#include <string>

#include "base/json.h"

namespace pelora::agents {

// A command that codex runs or wants to run, a text or a list, as people and permission rules shall see it: without
// the shell around it, which would make all commands alike. Without secrets, and cut.
std::string codexCommand(const json::Raw& command);

// The same as it is, for permission rules.
std::string wholeCodexCommand(const json::Raw& command);

}  // namespace pelora::agents

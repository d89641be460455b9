#pragma once

#include <string>
#include <vector>

#include "agents/adapters/opencode/opencode_records.h"
#include "runtime/protocol/runtime_event.h"

// What OpenCode asks the user: for permissions, and questions of its own.
namespace pelora::agents {

// The command that needs a permission, or what else it is for.
std::string askedCommand(const opencode::Properties& permission);

// The same as permission rules know tools.
runtime::AskedCall askedCall(const opencode::Properties& permission);

// At least one, which may be empty.
std::vector<opencode::Question> askedQuestions(const opencode::Properties& asked);

}  // namespace pelora::agents

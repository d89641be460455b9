#pragma once

#include <string_view>
#include <vector>

#include "agents/adapters/opencode_client.h"

namespace pelora::agents {

// What a session may do in a posture, or "read-only". OpenCode asks for nothing by itself, places outside the working
// folder excepted. These rules stand above all that its own configuration says, a repository's included. What would be
// asked is denied when nobody may be asked.
std::vector<OpencodeRule> opencodeRules(std::string_view posture, bool mayAsk = true);

}  // namespace pelora::agents

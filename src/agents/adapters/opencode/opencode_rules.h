#pragma once

#include <vector>

#include "agents/adapters/opencode/opencode_client.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// Whether the sub-agents of a server ask, as opencodeServerSettings makes them.
enum class Subagents { ask, onlyObey };

// What a session may do in this turn. OpenCode itself asks for nearly nothing and follows any link, so these rules have
// it ask for all that our permission rules can judge; where nobody can be asked, that is denied. They come before
// OpenCode's own configuration, a repository's included, and before the rules of earlier turns. Sub-agents only inherit
// what is denied: those that don't ask are denied all that the agent has to ask for.
std::vector<OpencodeRule> opencodeRules(const runtime::ExecutionRequest& request, Subagents subagents = Subagents::ask);

// The bridge as tool server of a turn. These rules know it by the beginning of its name, which OpenCode puts in front
// of each tool's: most services refuse what is longer than 64 characters then.
std::string opencodeToolServer(std::string_view segmentID);

// For a server's variable OPENCODE_CONFIG_CONTENT.
inline constexpr auto opencodeServerSettings =
    R"({"permission":{"*_*":"ask","bash":"ask","edit":"ask","pelora-*":"allow","webfetch":"ask","websearch":"ask"}})";

}  // namespace pelora::agents

#pragma once

#include <vector>

#include "agents/adapters/opencode/opencode_client.h"
#include "agents/adapters/posture.h"

namespace pelora::agents {

// Whether the sub-agents of a server ask, as opencodeServerSettings makes them.
enum class Subagents { ask, onlyObey };

// What a session may do in this turn. OpenCode asks for nearly nothing by itself. These rules stand above all that its
// own configuration says, a repository's included, and above those of earlier turns. What would be asked is denied when
// nobody may be asked. Of these rules sub-agents only get what is denied; those that don't ask are denied all that the
// agent has to ask for.
std::vector<OpencodeRule> opencodeRules(const runtime::ExecutionRequest& request, Subagents subagents = Subagents::ask);

// For a server's variable OPENCODE_CONFIG_CONTENT.
inline constexpr auto opencodeServerSettings =
    R"({"permission":{"*_*":"ask","bash":"ask","edit":"ask","pelora-*":"allow","webfetch":"ask","websearch":"ask"}})";

// What an agent asks for with a permission of this name. None for what only the user can allow.
std::optional<Permission Posture::*> opencodeAskedFor(std::string_view permission);

}  // namespace pelora::agents

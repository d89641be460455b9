#pragma once

#include <cstdint>

#include "bridge/bridge.h"

// Copies in a video project's folder of what the service knows about it, for its agent. Those of the user's own under
// the same names are left alone. A copy of brand or script that can't be renewed says so to the agent.
namespace pelora::studio {

// The user's editing preferences, in AGENTS.md.
Result<> materializeVideoPreferences(Bridge& bridge, const Context& context, const fs::path& workspace);

// brand.md, style.md and style.json. One that fails holds back no other.
Result<> materializeVideoBrand(Bridge& bridge, const Context& context, const fs::path& workspace,
                               std::uint64_t projectID);

// script.md, from the document that is linked as the project's script.
Result<> materializeVideoScript(Bridge& bridge, const Context& context, const fs::path& workspace,
                                std::uint64_t projectID);

}  // namespace pelora::studio

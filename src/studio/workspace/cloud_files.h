#pragma once

#include <cstdint>

#include "bridge/bridge.h"

// Copies in a video project's folder of what the service knows about it, for its agent. Those of the user's own under
// the same names are left alone.
namespace pelora::studio {

// The user's editing preferences, in AGENTS.md.
Result<> materializeVideoPreferences(Bridge& bridge, const Context& context, const fs::path& workspace);

// brand.md, style.md and style.json. One that fails holds back no other.
Result<> materializeVideoBrand(Bridge& bridge, const Context& context, const fs::path& workspace,
                               std::uint64_t projectID);

// script.md, from the document that is linked as the project's script.
Result<> materializeVideoScript(Bridge& bridge, const Context& context, const fs::path& workspace,
                                std::uint64_t projectID);

// The names under which others' files stand where such copies would, for the agent not to take them for these.
std::vector<std::string> foreignVideoFiles(const fs::path& workspace);

// For copies that couldn't be renewed: their agent shall know.
void annotateStaleVideoBrand(const fs::path& workspace);
void annotateStaleVideoScript(const fs::path& workspace);

}  // namespace pelora::studio

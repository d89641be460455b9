#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pelora::agents {

// The folders whose settings codex could take over when it works in this one: from here up to the root. It would start
// the programs that they name, so it has to be told to trust none of them. Codex knows folders by their real names,
// without links.
std::vector<std::string> codexProjectsAt(const fs::path& folder);

}  // namespace pelora::agents

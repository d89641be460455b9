#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pelora::agents {

// As soon as codex may write in a repository, it takes over the settings there and starts the programs that they name:
// those of the folder in which it works, and of each above it up to the repository's top. All folders where it could
// look, so that it can be told to trust none. It knows them by their real names, whatever links led there.
std::vector<std::string> codexProjectsAt(const fs::path& folder);

}  // namespace pelora::agents

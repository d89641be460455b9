#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pelora::agents {

// As soon as codex may write in a repository, it takes over the settings there, and starts the programs that they name:
// those of the folder in which it works, and of each above it up to the repository's top. Those folders and the rest of
// the way up, for codex to be told that it isn't to trust them. It looks them up under their real names, whatever links
// led there.
std::vector<std::string> codexProjectsAt(const fs::path& folder);

}  // namespace pelora::agents

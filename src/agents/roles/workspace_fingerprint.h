#pragma once

#include <string>

#include "base/files.h"

namespace pelora::agents {

// Changes with everything in the folder and its repository: the commit, what is staged, and the size or time of each
// file that git doesn't ignore. Takes about as long as `git status`.
Result<std::string> lifecycleWorkspaceFingerprint(const Context& context, const fs::path& folder);

}  // namespace pelora::agents

#pragma once

#include <string>

#include "base/files.h"

namespace pelora::agents {

// Is another one as soon as something in the folder has changed, or in the repository to which it belongs: its commit,
// what is staged, or the size or time of a file that git doesn't ignore. Takes about as long as `git status`.
Result<std::string> lifecycleWorkspaceFingerprint(const Context& context, const fs::path& folder);

}  // namespace pelora::agents

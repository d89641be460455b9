#pragma once

#include "base/files.h"

// OpenCode runs the plugins that come with a folder in its own process: with the user's rights, unasked, and whatever
// it was told at its start. It looks for them before the first turn in a folder.
namespace pelora::agents {

// Before every turn of OpenCode. Fails when a plugin would run; the error names the file that brings it.
Result<> refuseOpencodePlugins(const Context& context, const fs::path& folder);

// Removes what would be refused. Only for folders that belong to agents.
Result<> clearOpencodePlugins(const Context& context, const fs::path& folder);

}  // namespace pelora::agents

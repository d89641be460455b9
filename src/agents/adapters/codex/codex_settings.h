#pragma once

#include <string>
#include <vector>

#include "base/files.h"

// What codex has to be told wherever it is started.
namespace pelora::agents {

// The folders whose settings codex could take over when it works in this one: from here up to the root. It would start
// the programs that they name, so it has to be told to trust none of them. Codex knows folders by their real names,
// without links.
std::vector<std::string> codexProjectsAt(const fs::path& folder);

// For its option "-c". For its shell, codex writes all variables that it has into a file that everybody on this machine
// may read, the user's keys among them, and leaves that when it is killed. This keeps it from that.
inline constexpr auto noCodexSnapshots = "features.shell_snapshot=false";

}  // namespace pelora::agents

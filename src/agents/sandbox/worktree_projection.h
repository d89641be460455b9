#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agents/sandbox/container.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// The mounts by which a container sees a worktree: its files are writable, the repository's history isn't. Git commands
// that only read work there. All has the path that it has outside, as build folders and Python environments contain
// theirs, and the project's commands run outside. Must be kept as long as the container.
struct WorktreeProjection {
  std::vector<Mount> mounts;
  std::map<std::string, std::string> variables;
  std::optional<TemporaryFolder> own = {};  // with what only the container sees
};
Result<WorktreeProjection> projectWorktree(const Config& config, const Context& context, const fs::path& worktree);

}  // namespace pelora::agents

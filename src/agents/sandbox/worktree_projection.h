#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agents/sandbox/container.h"
#include "bridge/configuration.h"

namespace pelora::agents {

// How a container sees a worktree: its files, which can be changed, and the repository's history, which can't. Git
// works there as long as it only reads. Kept for as long as the container.
struct WorktreeProjection {
  static constexpr auto folder = "/workspace";

  std::vector<Mount> mounts;
  std::map<std::string, std::string> variables;
  std::optional<TemporaryFolder> own = {};  // with what only the container sees
};
Result<WorktreeProjection> projectWorktree(const Config& config, const Context& context, const fs::path& worktree);

}  // namespace pelora::agents

/*
 * Turn folders are made and swept up by one shared name prefix, in the data folder.
 */
#include "agents/access/turn_folder.h"

namespace pelora::agents {

namespace {

constexpr std::string_view prefix = "pelora-turn-";

}  // namespace

Result<TemporaryFolder> makeToolFolder(const Config& config) {
  return TemporaryFolder::make(prefix, config.dataFolder());
}

void removeLeftTurnFolders(const Config& config) { files::removeLeftovers(config.dataFolder(), prefix); }

fs::path worktreesFolder(const Config& config) {
  std::error_code unreadable;
  // Weakly, as the folder needn't exist yet; an error gives an empty path.
  return fs::weakly_canonical(config.dataFolder() / "worktrees", unreadable);
}

}  // namespace pelora::agents

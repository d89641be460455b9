#include "agents/access/turn_folder.h"

namespace pelora::agents {

namespace {

constexpr std::string_view prefix = "pelora-turn-";

}  // namespace

Result<TemporaryFolder> makeTurnFolder() { return TemporaryFolder::make(prefix); }

Result<TemporaryFolder> makeToolFolder(const Config& config) {
  return TemporaryFolder::make(prefix, config.dataFolder());
}

void removeLeftTurnFolders(const Config& config) {
  std::error_code none;
  auto folder = fs::temp_directory_path(none);
  if (!none) files::removeLeftovers(folder, prefix);
  files::removeLeftovers(config.dataFolder(), prefix);
}

}  // namespace pelora::agents

#include "agents/adapters/codex/codex_settings.h"

namespace pelora::agents {

std::vector<std::string> codexProjectsAt(const fs::path& folder) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder, unreadable);
  if (unreadable) place = folder;
  std::vector<std::string> projects{place};
  for (; place.has_relative_path(); projects.push_back(place)) place = place.parent_path();
  return projects;
}

}  // namespace pelora::agents

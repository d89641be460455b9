#include "agents/adapters/codex/codex_settings.h"

#include "agents/access/agent_facts.h"
#include "base/stray_processes.h"

namespace pelora::agents {

std::vector<std::string> codexProjectsAt(const fs::path& folder) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder, unreadable);
  if (unreadable) place = folder;
  std::vector<std::string> projects{place};
  for (; place.has_relative_path(); projects.push_back(place)) place = place.parent_path();
  return projects;
}

void removeLeftCodexSnapshots() {
  const auto mark = ProcessMark().variable().first;
  const auto home = factsOf("codex").signIn->path().parent_path();
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(home / "shell_snapshots", unreadable)) {
    if (!entry.is_regular_file(unreadable)) continue;
    if (files::read(entry.path()).value_or("").find(mark) == std::string::npos) continue;
    (void)files::remove(entry.path());  // the next start tries again
  }
}

}  // namespace pelora::agents

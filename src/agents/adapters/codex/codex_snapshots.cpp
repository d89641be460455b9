#include "agents/adapters/codex/codex_snapshots.h"

#include "agents/access/agent_facts.h"
#include "base/stray_processes.h"

namespace pelora::agents {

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

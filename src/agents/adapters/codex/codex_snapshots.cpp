#include "agents/adapters/codex/codex_snapshots.h"

#include "base/product_settings.h"
#include "base/stray_processes.h"

namespace pelora::agents {

void removeLeftCodexSnapshots() {
  const auto mark = ProcessMark().variable().first;
  fs::path home = environmentVariable("CODEX_HOME");
  if (home.empty()) home = product::homeFolder() / ".codex";
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(home / "shell_snapshots", unreadable)) {
    if (!entry.is_regular_file(unreadable)) continue;
    if (files::read(entry.path()).value_or("").find(mark) == std::string::npos) continue;
    (void)files::remove(entry.path());  // the next start tries again
  }
}

}  // namespace pelora::agents

/*
 * Tells by a lock whether a daemon runs, and by the locked file's text where its data is.
 */
#include "bridge/daemon_lock.h"

#include <unistd.h>

namespace pelora::daemon_lock {

fs::path fileOf(const Configuration& configuration) {
  // A link to /a/config.json gives /a/.config.json.daemon, so that all links to it share one lock.
  auto file = files::behindLinks(configuration.file());
  return file.parent_path() / fmt::format(".{}.daemon", file.filename().string());
}

Result<> writeDataFolder(const Descriptor& lock, const fs::path& folder) {
  if (::ftruncate(lock.number(), 0) != 0) return fail(Error::ofSystem(errno));
  return files::writeAll(lock.number(), folder.string());
}

fs::path dataFolder(const Configuration& configuration) {
  auto named = configuration.snapshot()->dataFolder();
  auto written = files::read(fileOf(configuration));
  if (!written || written->empty() || *written == named) return named;
  // The text can outlive its daemon, so it counts only while the lock is held.
  return isRunning(configuration) ? fs::path(*written) : named;
}

bool isRunning(const Configuration& configuration) {
  return !files::lock(Context().within(0ns), fileOf(configuration));
}

}  // namespace pelora::daemon_lock

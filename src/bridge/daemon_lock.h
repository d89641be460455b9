#pragma once

#include "bridge/configuration.h"

// A configuration has one daemon, which holds the lock of a file beside it until it ends.
namespace pelora::daemon_lock {

fs::path fileOf(const Configuration& configuration);

// Writes into the locked file where the daemon keeps its data, for dataFolder() in other processes.
Result<> writeDataFolder(const Descriptor& lock, const fs::path& folder);

// The data folder of the running daemon. The configuration may name another one by now, for the next start; without a
// daemon it is that one.
fs::path dataFolder(const Configuration& configuration);

// Also where the daemon can't be reached, such as from a container.
bool isRunning(const Configuration& configuration);

}  // namespace pelora::daemon_lock

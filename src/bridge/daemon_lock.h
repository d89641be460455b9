#pragma once

#include "bridge/configuration.h"

// A configuration has one daemon, which holds the lock of a file beside it until it ends.
namespace pelora::daemon_lock {

fs::path fileOf(const Configuration& configuration);

// Tells other processes where the daemon keeps its data.
Result<> tellFolder(const Descriptor& lock, const fs::path& folder);

// Where that of a running daemon is. The configuration may name another one by now, for the next start; without a
// daemon it is that one.
fs::path dataFolder(const Configuration& configuration);

}  // namespace pelora::daemon_lock

#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "base/process.h"
#include "shell/shell.h"

namespace pelora::shell {

// Keeps the bridge running while the program does: starts it, passes its lines on to pages as
// "bridge-log", tells them with "bridge-terminated" when it has ended, and starts it again. Any thread
// may call.
class BridgeSupervisor {
 public:
  explicit BridgeSupervisor(Shell& shell) : shell_(shell) {}

  // In the background; also again after a stop.
  void start();

  // Asks the bridge to end, waits until it has let go of its port, and kills it when that takes too
  // long. None is started any more. `willStop` runs only when there is one to stop.
  void stop(const std::function<void()>& willStop = {});

 private:
  void keepRunning(const Context& wanted);
  Result<std::shared_ptr<Child>> spawnBridgeSidecar(const Context& wanted);
  void tellLine(std::string_view line);

  Shell& shell_;
  std::mutex mutex_;  // the stop holds it to its end, so that nobody starts a bridge meanwhile
  std::shared_ptr<Child> sidecar_;
  Context wanted_;  // ended by the stop
};

BridgeSupervisor& bridgeSupervisor(Shell& shell);

// How long to wait before the next start, after so many quick ends in a row.
Duration restartDelay(unsigned attempt);

// True when the bridge has accepted to end and closed its port.
bool shutdownBridgeGracefully();

// Where the bridge's program lies; agents start it too.
Result<std::string> resolveBridgeBinary(Shell& shell);

}  // namespace pelora::shell

#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "base/process.h"
#include "base/tasks.h"
#include "platform/desktop.h"
#include "shell/pages/events.h"

namespace pelora::shell {

// Keeps the bridge running while the program does: starts it unless there is one, passes its lines on to pages as
// "bridge-log", tells them with "bridge-terminated" when it has ended, and starts it again. One of an earlier release
// that somebody else has started is replaced once its agents are done, and its successor stays when the program ends.
// Any thread may call.
class BridgeSupervisor {
 public:
  BridgeSupervisor(platform::Desktop& desktop, PageEvents& events) : desktop_(desktop), events_(events) {}

  // In the background; also again after a stop.
  void start();

  // Asks the bridge to end, waits until it has let go of its port, and kills it when that takes too
  // long. None is started any more. So does the supervisor's own end.
  void stop();

 private:
  void keepRunning(const Context& wanted);
  Result<std::unique_ptr<Child>> spawnBridgeSidecar(bool isShared);
  std::optional<int> awaitEnd(Child& sidecar, const Context& wanted, bool isShared);
  void forwardLine(std::string_view line);

  platform::Desktop& desktop_;
  PageEvents& events_;
  std::mutex mutex_;  // held through a stop, so that nobody starts a bridge meanwhile
  std::unique_ptr<Tasks> run_;
};

// How long to wait before the next start, after so many quick ends in a row.
Duration restartDelay(unsigned attempt);

// Where the bridge's program lies; agents start it too.
Result<std::string> resolveBridgeBinary(const platform::Folders& folders);

}  // namespace pelora::shell

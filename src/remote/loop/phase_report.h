#pragma once

#include <atomic>

#include "remote/loop/loop_service.h"
#include "remote/loop/phases.h"

namespace pelora::remote {

// A phase that this machine has, and what the service has said of it meanwhile. Any thread may call.
struct LocalLoopRunHandle {
  const CodeAgentLocalLoopRun run;
  const Context context;  // ends with the phase

  std::atomic<bool> serverCancelled = false;  // nothing more may be told of it
  std::atomic<std::uint64_t> stopCheckpointID = 0;

  void cancelledByServer();
  void stoppedByAutomation(std::uint64_t checkpoint);
};

// Has a phase carried out and tells the service how it goes and what has come of it. Returns when the agent has ended.
// Errors are logged.
void executePhase(const LocalLoopClient& service, LocalLoopEngine& engine, LocalLoopRunHandle& handle);

}  // namespace pelora::remote

#include "remote/loop/phase_report.h"

namespace pelora::remote {

void LocalLoopRunHandle::cancelledByServer() {
  serverCancelled = true;
  context.cancel();
}

void LocalLoopRunHandle::stoppedByAutomation(std::uint64_t checkpoint) {
  stopCheckpointID = checkpoint;
  cancelledByServer();
}

void executePhase(const LocalLoopClient&, LocalLoopEngine&, LocalLoopRunHandle&) {}

}  // namespace pelora::remote

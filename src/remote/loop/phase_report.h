#pragma once

#include "remote/loop/loop_service.h"
#include "remote/loop/phases.h"

namespace pelora::remote {

struct PhaseTimes {
  Duration renew = 60s;  // between two renewals of the lease
  Duration pause = 5s;   // before a report that failed is tried again, and twice as long before each further time
};

// Has a phase carried out, renews its lease meanwhile, and tells the service how it goes and what has come of it. The
// phase ends with `life`, or when the service says so. Returns when all is told, as far as it can be. Errors are
// logged.
void executePhase(const Context& life, const LocalLoopClient& service, LocalLoopEngine& engine,
                  const CodeAgentLocalLoopRun& phase, PhaseTimes times = {});

}  // namespace pelora::remote

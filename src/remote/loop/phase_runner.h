#pragma once

#include "remote/loop/loop_client.h"
#include "remote/loop/phases.h"

namespace pelora::remote {

struct PhaseTimes {
  Duration renew = 60s;  // between two renewals of the lease
  Duration pause = 5s;   // before a report that failed is tried again, and twice as long before each further time
};

// Carries out a phase, renews its lease meanwhile, and reports progress and result to the service. The phase ends with
// `life`, or when the service says so. Returns after the last report. Errors are logged.
void executePhase(const Context& life, const LocalLoopClient& service, LocalLoopEngine& engine,
                  const CodeAgentLocalLoopRun& phase, PhaseTimes times = {});

}  // namespace pelora::remote

#include "remote/loop/phases.h"

namespace pelora::remote {

std::vector<std::string> Phases::localLoopEngines(const Context&) { return {}; }

Result<LocalLoopScopeOutcome> Phases::scope(const Context&, const CodeAgentLocalLoopRun&) {
  return fail("not built yet");
}

Result<LocalLoopBuildOutcome> Phases::build(const Context&, const CodeAgentLocalLoopRun&, const LocalLoopProgress&) {
  return fail("not built yet");
}

Result<LocalLoopBuildOutcome> Phases::review(const Context&, const CodeAgentLocalLoopRun&, const LocalLoopProgress&) {
  return fail("not built yet");
}

CodeAgentLocalLoopEventRequest Phases::inspect(const Context&, const CodeAgentLocalLoopInspection&) { return {}; }

}  // namespace pelora::remote

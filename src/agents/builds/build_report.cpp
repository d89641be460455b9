#include "agents/builds/build_report.h"

namespace pelora::agents {

void BuildReport::keepOnlyFor(std::string_view commit) {
  if (commit == judgedCommit) return;
  testsPassed = buildPassed = false;
  if (gateVerdict == "pass") gateVerdict.clear();
  if (!criteria) return;
  for (auto& each : *criteria) {
    if (each.status == "met") each.status = "unmet", each.reason = "changed after it was judged";
  }
}

}  // namespace pelora::agents

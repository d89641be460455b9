#include "agents/builds/build_report.h"

namespace pelora::agents {

void BuildReport::keepOnlyFor(std::string_view commit) {
  if (!commit.empty() && commit == judgedCommit) return;
  testsPassed = buildPassed = false;
  for (auto* result : {&buildResult, &testResult}) {
    if (*result && (*result)->passed) result->reset();
  }
  if (gateVerdict == "pass") gateVerdict.clear();
  std::erase_if(checkOutcomes, [](const auto& check) { return check.passed; });
  if (!criteria) return;
  for (auto& each : *criteria) {
    if (each.status == "met") each.status = "unmet", each.reason = "changed after it was judged";
  }
}

}  // namespace pelora::agents

#include "agents/builds/build_report.h"

#include "base/json_object.h"
#include "base/text.h"
#include "runtime/live_turns.h"

namespace pelora::agents {

void BuildReport::keepOnlyFor(std::string_view commit) {
  if (!commit.empty() && commit == judgedCommit) return;
  judgedCommit.clear();
  testsPassed = buildPassed = false;
  for (auto* result : {&buildResult, &testResult}) {
    if (*result && (*result)->passed) result->reset();
  }
  if (gateVerdict == ReviewVerdict::pass) gateVerdict = ReviewVerdict::none;
  std::erase_if(checkOutcomes, [](const auto& check) { return check.passed; });
  if (!criteria) return;
  for (auto& each : *criteria) {
    if (each.isMet()) each.status = CriterionStatus::unmet, each.reason = "changed after it was judged";
  }
}

std::string BuildReport::unfinished() const {
  std::string open;
  auto add = [&](std::string_view what, std::string_view why = {}) {
    open += fmt::format("\n- {}{}", what, text::isBlank(why) ? "" : fmt::format(" ({})", text::onOneLine(why)));
  };
  std::string_view end = stopReason == StopReason::timeLimit ? "The time is up" : "The build was stopped";
  if (stopped) add(end, agentError);
  if (judgedCommit.empty()) {  // what was found before may have been mended since
    add("Nobody has tested and judged the last changes");
    return open;
  }
  for (const auto* result : {&buildResult, &testResult}) {
    if (*result && !(*result)->passed) add(fmt::format("`{}` fails", (*result)->command), (*result)->doubt());
  }
  if (!judgeFailure.empty()) add("Nobody could judge whether the criteria are met", judgeFailure);
  for (const auto& each : criteria.value_or(std::vector<CriterionResult>())) {
    if (judgeFailure.empty() && !each.isMet()) add("Not met: " + each.text, each.reason);
  }
  if (gateVerdict == ReviewVerdict::mustFix) add("The review hasn't passed", summarizeFindings(gateFindings));
  for (const auto& check : checkOutcomes) {
    if (!check.passed) add("A check has failed", check.reason);
  }
  return open;
}

std::string reportFrame(const BuildReport& report) {
  auto orNull = [](const auto& list) { return list.empty() ? nullptr : &list; };
  return json::encode(
      json::object("type", "report", "criteria", report.criteria, "testsPassed", report.testsPassed, "buildPassed",
                   report.buildPassed, "iterations", report.iterations, "stopped", report.stopped, "stopReason",
                   report.stopReason, "buildResult", report.buildResult, "testResult", report.testResult, "gateVerdict",
                   report.gateVerdict, "gateDegraded", report.gateDegraded, "gateReviewer", report.gateReviewer,
                   "gateFindings", orNull(report.gateFindings), "checkOutcomes", orNull(report.checkOutcomes),
                   "reviewRemediations", report.reviewRemediations, "lifecycleEvidence", report.lifecycleEvidence));
}

bool hasResult(const RunRecord& run) {
  auto report = json::decode<BuildReport>(run.build.report.text);
  return report && (run.state == RunState::done ||
                    (run.state == RunState::stopped && report->stopReason == StopReason::timeLimit));
}

void stopBuildReport(BuildReport& report, const Context& context) {
  report.stopped = true;
  auto why = context.cause();
  report.stopReason = why.is(errors::timedOut)         ? StopReason::timeLimit
                      : why.is(runtime::stoppedByUser) ? StopReason::cancelled
                                                       : StopReason::none;
}

}  // namespace pelora::agents

#include "remote/loop/phase_texts.h"

#include "agents/runs/run_patch.h"
#include "agents/worktrees/project_commands.h"
#include "runtime/protocol/display_text.h"

namespace pelora::remote {

namespace {

constexpr std::size_t roomForDiff = 50'000;

std::string resultLine(std::string_view what, const std::optional<agents::BuildCheckResult>& result) {
  if (!result) return {};
  if (result->passed) return fmt::format("- {} `{}`: passed\n", what, result->command);
  auto doubt = result->doubt();
  return fmt::format("- {} `{}`: failed{}\n", what, result->command, doubt.empty() ? "" : fmt::format(" ({})", doubt));
}

// What a program has said in the end. Indented, it is code whatever it says.
std::string section(std::string_view title, std::string_view said) {
  if (text::isBlank(said)) return {};
  const auto end = runtime::sanitizeToolDetail(agents::tailLines(text::trim(said), 40));
  return fmt::format("\n## {}\n\n    {}\n", title, text::replaceAll(end, "\n", "\n    "));
}

std::string whyItFailed(const agents::BuildReport& report) {
  std::string why;
  for (const auto* result : {&report.buildResult, &report.testResult}) {
    if (*result && !(*result)->passed)
      why += section(fmt::format("The end of `{}`", (*result)->command), (*result)->output);
  }
  return why + section("Missing on this device", report.missing);
}

std::string criterionLine(const agents::CriterionResult& criterion) {
  auto reason = text::trim(criterion.reason);
  auto why = criterion.isMet() || reason.empty() ? "" : fmt::format(" ({})", reason);
  return fmt::format("- {} {}{}\n", criterion.isMet() ? "[x]" : "[ ]", criterion.text, why);
}

}  // namespace

std::string localLoopReviewSpec(const CodeAgentLocalLoopRun& phase, std::string_view diff) {
  auto spec = fmt::format(
      "You are running AI review round {} of {} on pull request {} (branch {} into {}).\n\n"
      "Review the pull request diff below against the acceptance criteria and the repository's own rules (CLAUDE.md "
      "and the rules/ directory). Fix every correctness, security, tenant-isolation, data-integrity and convention "
      "finding directly on this branch. Keep the intended behaviour; do not revert the feature. Do not change CI "
      "workflows. When nothing needs fixing, make no edits.\n\n",
      phase.reviewRound, phase.reviewRoundsMax, phase.prURL, phase.workBranch, phase.baseBranch);
  if (!text::isBlank(phase.spec)) spec += fmt::format("APPROVED SCOPE:\n{}\n\n", text::trim(phase.spec));
  if (!phase.criteria.empty()) {
    spec += "ACCEPTANCE CRITERIA THE PULL REQUEST MUST MEET:\n";
    for (const auto& criterion : phase.criteria) spec += fmt::format("- {}\n", criterion);
    spec += "\n";
  }
  if (!text::isBlank(diff)) spec += fmt::format("PULL REQUEST DIFF:\n{}\n", agents::patchWithin(roomForDiff, diff));
  return spec;
}

std::string continuationPrompt(const Continuation& step) {
  return fmt::format(
      "\n\nResume the interrupted {} step in its existing workspace. Inspect the saved state before acting and "
      "preserve completed work. Do not repeat external effects unless the recorded decision explicitly authorizes "
      "them.\n"
      "Saved checkpoint: {}\nProgress: {}\nInterrupted action: {}\nNext action: {}\nUncertainty: {}\n"
      "User decision: {}\nCurrent observed state: {}",
      step.role, step.checkpointID, step.progressJSON, step.interruptedAction, step.nextAction, step.uncertainty,
      step.decision, step.liveProgressJSON);
}

std::string localLoopSummary(std::string_view spec, const agents::BuildReport& report) {
  auto summary =
      fmt::format("## Scope\n\n{}\n\n## Result\n\n- Iterations: {}\n", text::firstLine(spec), report.iterations);
  summary += resultLine("Build", report.buildResult);
  summary += resultLine("Tests", report.testResult);
  if (report.isUntested()) summary += fmt::format("- {}\n", agents::noTests);
  if (report.stopReason != agents::StopReason::none)
    summary += fmt::format("- Stopped: {}\n", nameOf(report.stopReason));
  if (!report.trouble().empty()) summary += fmt::format("- {}\n", text::onOneLine(report.trouble()));
  if (report.gateVerdict != agents::ReviewVerdict::none) {
    auto by = report.gateReviewer.empty() ? "" : fmt::format(" ({})", report.gateReviewer);
    summary += fmt::format("- Independent review: {}{}\n", nameOf(report.gateVerdict), by);
  }
  summary += whyItFailed(report);
  if (report.criteria && !report.criteria->empty()) {
    summary += "\n## Acceptance criteria\n\n";
    for (const auto& criterion : *report.criteria) summary += criterionLine(criterion);
  }
  if (!report.gateFindings.empty()) {
    summary += "\n## Review findings\n\n";
    for (const auto& [severity, message] : report.gateFindings) {
      summary += fmt::format("- {}: {}\n", nameOf(severity), message);
    }
  }
  return summary;
}

}  // namespace pelora::remote

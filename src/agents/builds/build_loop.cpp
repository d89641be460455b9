#include "agents/builds/build_loop.h"

#include <algorithm>

#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/staging.h"
#include "base/json_object.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t linesShown = 40, linesJudged = 80;
constexpr auto findingsAreMissing =
    "- The independent reviewer returned must-fix without structured findings. Re-check the full diff against "
    "repository rules.";

bool allCriteriaMet(const std::vector<CriterionResult>& results) {
  return !results.empty() && std::ranges::all_of(results, [](auto& result) { return result.status == "met"; });
}

std::string feedbackOf(const ReviewResult& review) {
  std::vector<std::string> lines;
  for (const auto& finding : review.findings)
    lines.push_back(fmt::format("- {}: {}", finding.severity, finding.message));
  return lines.empty() ? findingsAreMissing : text::join(lines, "\n");
}

class Loop {
 public:
  Loop(const Context& context, const BuildGoal& goal, const AutoBuildDeps& deps, const BuildFrames& frames)
      : context_(context), goal_(goal), deps_(deps), frames_(frames) {}

  BuildReport run() {
    for (std::int64_t n = 1; n <= goal_.maxIterations && !endsHere(); ++n) {
      report_.iterations = n;
      tell("iteration", "n", n, "max", goal_.maxIterations);
      if (frames_.iteration) frames_.iteration(report_);
      if (!tryToIterate(n)) break;
    }
    return std::move(report_);
  }

 private:
  // Whether there is something left for another iteration. What a step throws ends the build like any other failure.
  bool tryToIterate(std::int64_t n) {
    try {
      return iterate(n);
    } catch (...) {
      return failed("build error", "", errorOf(std::current_exception()));
    }
  }

  bool iterate(std::int64_t n) {
    if (auto worked = deps_.runAgent(context_, nextTask(n)); !worked) return failed("agent error", "", worked.error());
    if (auto kept = deps_.commit(context_); !kept) return couldNotSave("snapshot build changes: ", kept.error(), n);
    if (auto prepared = deps_.prepare ? deps_.prepare(context_) : std::nullopt) tellCommand(*prepared);
    runGates();
    auto commit = deps_.commit(context_);  // the gates may have changed something, too
    auto diff = commit ? deps_.diff(context_) : commit;
    if (!diff) return couldNotSave("snapshot tested changes: ", diff.error(), n);
    if (endsHere()) return false;
    judge(*commit, *diff);
    if (endsHere()) return false;
    if (!report_.buildPassed || !report_.testsPassed) return true;
    if (!allCriteriaMet(*report_.criteria)) return report_.judgeFailure.empty();  // else no agent can mend that
    if (review(*diff, n)) return !report_.stopped;
    check(*diff);
    endsHere();  // what was cut off isn't done
    return false;
  }

  std::string nextTask(std::int64_t n) {
    auto results = report_.criteria.value_or(std::vector<CriterionResult>());
    auto task = buildAgentTask(goal_, results, verificationIn(linesShown), n);
    if (!unsaved_.empty()) {
      task += fmt::format("\nWHAT YOU HAVE LEFT COULD NOT BE COMMITTED:\n{}\nBring that to an end, then stop.\n",
                          std::exchange(unsaved_, {}));
    }
    if (feedback_.empty()) return task;
    return fmt::format(
        "{}\nINDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n{}\nAddress every finding, then stop so the harness can "
        "rebuild, retest, and review again.\n",
        task, std::exchange(feedback_, {}));
  }

  void runGates() {
    hasRunGates_ = true;
    buildOutput_ = runGate(goal_.buildCmd, report_.buildResult, report_.buildPassed);
    testOutput_ = runGate(goal_.testCmd, report_.testResult, report_.testsPassed);
  }

  // How both have ended, in so many lines at most. One that failed has more to tell than one that passed.
  std::string verificationIn(std::size_t lines) const {
    constexpr std::size_t linesBetween = 7;
    auto weightOf = [](const std::string& command, bool passed) -> std::size_t {
      return text::isBlank(command) ? 0 : passed ? 1 : 3;
    };
    const bool built = report_.buildPassed, tested = report_.testsPassed;
    auto build = weightOf(goal_.buildCmd, built), both = build + weightOf(goal_.testCmd, tested);
    if (both == 0 || !hasRunGates_) return {};
    auto room = lines - linesBetween, forBuild = room * build / both;
    return text::trimmed(
        fmt::format("{}\n\n{}", verificationEvidence("BUILD", goal_.buildCmd, built, buildOutput_, forBuild),
                    verificationEvidence("TEST", goal_.testCmd, tested, testOutput_, room - forBuild)));
  }

  // Gives all that the command has printed.
  std::string runGate(const std::string& command, std::optional<BuildCheckResult>& result, bool& passed) {
    passed = true;
    if (text::isBlank(command)) return {};
    auto outcome = deps_.runCmd(context_, command);
    passed = outcome.passed;
    result = {command, passed, tailLines(outcome.output, linesShown)};
    tellCommand(outcome);
    return std::move(outcome.output);
  }

  // Asks once more when nobody could judge.
  void judge(const std::string& commit, std::string_view diff) {
    const auto verification = verificationIn(linesJudged);
    auto judgement = deps_.judge(context_, diff, verification);
    if (!judgement.failure.empty() && !context_.ended()) judgement = deps_.judge(context_, diff, verification);
    report_.judgedCommit = commit;
    for (const auto& each : judgement.results) {
      tell("criterion", "id", each.id, "status", each.status, "reason", each.reason);
    }
    report_.criteria = std::move(judgement.results);
    report_.judgeFailure = std::move(judgement.failure);
  }

  // Whether the agent shall mend what was found.
  bool review(std::string_view diff, std::int64_t n) {
    if (!deps_.review) return false;
    auto review = deps_.review(context_, diff);
    if (endsHere()) return true;
    report_.gateVerdict = review.verdict;
    report_.gateDegraded = review.degraded;
    report_.gateReviewer = review.reviewer;
    report_.gateFindings = review.findings;
    tell("gate", "verdict", review.verdict, "degraded", review.degraded, "reviewer", review.reviewer, "findings",
         summarizeFindings(review.findings));
    auto most = std::clamp<std::int64_t>(goal_.maxReviewRemediations, 0, 10);
    if (review.passed() || review.skipped || report_.reviewRemediations >= most || n >= goal_.maxIterations)
      return false;
    tell("remediation", "attempt", ++report_.reviewRemediations, "max", most);
    feedback_ = feedbackOf(review);
    return true;
  }

  void check(std::string_view diff) {
    if (!deps_.checks) return;
    report_.checkOutcomes = deps_.checks(context_, diff, verificationIn(linesJudged));
    for (const auto& each : report_.checkOutcomes) {
      tell("check", "skillId", each.skillID, "passed", each.passed, "reason", each.reason);
    }
  }

  bool endsHere() {
    if (context_.ended()) stopBuildReport(report_, context_);
    return report_.stopped;
  }

  bool failed(std::string_view what, std::string_view step, const Error& error) {
    if (endsHere()) return false;
    report_.agentError = fmt::format("{}{}", step, error.text());
    frames_.text(fmt::format("\n{}: {}\n", what, error.text()));
    return false;
  }

  bool couldNotSave(std::string_view step, const Error& error, std::int64_t n) {
    bool goesOn = error.is(unfinished) && n < goal_.maxIterations && !endsHere();
    if (!goesOn) return failed("snapshot error", step, error);
    unsaved_ = error.text();
    return true;
  }

  void tellCommand(const CommandOutcome& outcome) {
    tell("test", "cmd", outcome.command, "ok", outcome.passed, "output", tailLines(outcome.output, linesShown));
  }
  void tell(std::string_view type, const auto&... members) {
    frames_.frame(json::encode(json::object("type", type, members...)));
  }

  const Context& context_;
  const BuildGoal& goal_;
  const AutoBuildDeps& deps_;
  const BuildFrames& frames_;
  BuildReport report_;
  std::string feedback_, unsaved_ = goal_.unsaved, buildOutput_, testOutput_;
  bool hasRunGates_ = false;
};

}  // namespace

BuildReport autonomousLoop(const Context& context, const BuildGoal& goal, const AutoBuildDeps& deps,
                           const BuildFrames& frames) {
  return Loop(context, goal, deps, frames).run();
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

std::string buildAgentTask(const BuildGoal& goal, const std::vector<CriterionResult>& results,
                           std::string_view verification, std::int64_t iteration) {
  std::string task = fmt::format(
      "You are implementing this spec on the current branch. Make the code changes needed to satisfy every acceptance "
      "criterion and make the build and tests pass.\n\n"
      "HOW TO WORK EFFICIENTLY:\n"
      "- Make the necessary edits directly. Do not re-read a file you just wrote or re-run git status/git diff "
      "repeatedly to confirm your own edits.\n"
      "- Run the test command at most once to sanity-check, then stop. A separate gate runs the full build and tests "
      "after this turn.\n"
      "- Do not commit; the harness commits and opens the PR for you.\n"
      "- When the edits are in place, end the turn. Do not keep exploring.\n\n"
      "SPEC:\n{}\n\nACCEPTANCE CRITERIA:\n",
      text::trim(goal.spec));
  auto out = std::back_inserter(task);
  for (const auto& criterion : goal.criteria) fmt::format_to(out, "- {}\n", criterion.text);
  if (iteration <= 1) return task;
  fmt::format_to(out, "\nThis is iteration {}. Previous attempt did not fully pass.\n", iteration);
  std::string unmet;
  for (const auto& result : results) {
    if (result.status != "met") unmet += fmt::format("- {} ({})\n", result.text, result.reason);
  }
  if (!unmet.empty()) fmt::format_to(out, "Still unmet:\n{}", unmet);
  auto shown = tailLines(verification, linesShown);
  if (!shown.empty()) fmt::format_to(out, "\nLatest test output:\n{}\n", shown);
  return task;
}

void stopBuildReport(BuildReport& report, const Context& context) {
  report.stopped = true;
  report.stopReason = context.cause().is(errors::timedOut) ? "time_limit" : "cancelled";
}

}  // namespace pelora::agents

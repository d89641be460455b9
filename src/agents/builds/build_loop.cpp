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

bool allCriteriaMet(const std::vector<CriterionResult>& results) {
  return !results.empty() && std::ranges::all_of(results, &CriterionResult::isMet);
}

class Loop {
 public:
  Loop(const Context& context, const RunRecord& run, const BuildCaps& caps, AutoBuildDeps& deps)
      : context_(context), run_(run), caps_(caps), deps_(deps) {}

  BuildReport run() {
    work_ = deps_.snapshot();  // an earlier build may have left half a rebase, which the agent has to finish
    for (std::int64_t n = 1; n <= caps_.maxIterations && !context_.ended(); ++n) {
      report_.iterations = n;
      tell("iteration", "n", n, "max", caps_.maxIterations);
      deps_.beginIteration(report_);
      if (!tryToIterate()) break;
      if (!isStuck()) continue;
      tell("warning", "message", "The agent has changed nothing more, so another iteration would end as this one.");
      break;
    }
    if (context_.ended()) stopBuildReport(report_, context_);
    return std::move(report_);
  }

 private:
  // What a step throws ends the build like any other failure.
  bool tryToIterate() {
    try {
      return iterate();
    } catch (...) {
      return failed(errorOf(std::current_exception()));
    }
  }

  // Whether there is something left for another iteration, as long as there may be one.
  bool iterate() {
    if (auto worked = deps_.runAgent(nextTask()); !worked) return failed(worked.error());
    work_ = deps_.snapshot();
    if (!work_) return couldNotSave("snapshot build changes");
    if (work_->commit != report_.judgedCommit) verdict_.clear();
    installed_ = deps_.prepare().value_or(BuildCheckResult());
    if (!installed_.command.empty()) tellCommand(installed_);
    runGates();
    work_ = deps_.snapshot();  // the gates may have changed something, too
    if (!work_) return couldNotSave("snapshot tested changes");
    if (context_.ended()) return false;
    judge();
    if (!report_.buildPassed || !report_.testsPassed) return true;
    if (!allCriteriaMet(*report_.criteria)) return report_.judgeFailure.empty();  // else no agent can mend that
    if (context_.ended()) return false;
    if (review()) return true;
    check();
    return false;
  }

  void runGates() {
    built_ = runGate(run_.build.buildCmd, report_.buildResult);
    tested_ = runGate(run_.build.testCmd, report_.testResult, built_.passed);
    report_.buildPassed = built_.passed;
    report_.testsPassed = tested_.passed;
    if (installed_.command.empty() || installed_.passed) return;
    report_.buildPassed = false;  // for anybody else, whatever is there here
    report_.buildResult = {installed_.command, tailLines(installed_.output, linesShown)};
  }

  BuildCheckResult runGate(const std::string& command, std::optional<BuildCheckResult>& result, bool isBuilt = true) {
    result.reset();
    if (text::isBlank(command)) return {.passed = true};
    auto outcome = deps_.runCmd(command);
    if (context_.ended()) return {};  // cut off, it says nothing of the work
    // CTest passes then, also where the project's tests couldn't be built.
    if (outcome.passed && outcome.output.find("No tests were found!!!") != std::string::npos) {
      tell("warning", "message", fmt::format("`{}` has found no tests.", command));
      return {.passed = isBuilt};
    }
    result = {command, tailLines(outcome.output, linesShown), outcome.passed, outcome.isGuess};
    tellCommand(outcome);
    return outcome;
  }

  // How installation, build and tests have ended, in so many lines at most. One that failed has more to tell than one
  // that passed.
  std::string verificationIn(std::size_t lines) const {
    constexpr std::size_t linesAround = 4;  // of each
    const std::pair<std::string_view, const BuildCheckResult&> steps[] = {
        {"INSTALL", installed_}, {"BUILD", built_}, {"TEST", tested_}};
    std::size_t all = 0;
    auto weightOf = [](const BuildCheckResult& step) -> std::size_t {
      return step.command.empty() ? 0 : step.passed ? 1 : 3;
    };
    for (const auto& [kind, step] : steps) {
      all += weightOf(step);
      if (!step.command.empty()) lines -= linesAround;
    }
    std::vector<std::string> told;
    if (report_.isUntested()) told.emplace_back(noTests);
    for (const auto& [kind, step] : steps) {
      if (step.command.empty()) continue;
      auto room = lines * weightOf(step) / all;
      told.push_back(verificationEvidence(kind, step.command, step.passed, step.output, room));
    }
    return text::join(told, "\n\n");
  }

  // Asks once more when nobody could judge.
  void judge() {
    const auto verification = verificationIn(linesJudged);
    auto judgement = deps_.judge(work_->diff, verification);
    if (!judgement.failure.empty() && !context_.ended()) judgement = deps_.judge(work_->diff, verification);
    auto verdict = fmt::format("{} {}", built_.passed, tested_.passed);
    for (const auto& each : judgement.results) verdict += fmt::format(" {}", nameOf(each.status));
    idle_ = verdict == std::exchange(verdict_, verdict) ? idle_ + 1 : 0;
    report_.judgedCommit = work_->commit;
    for (const auto& each : judgement.results) {
      tell("criterion", "id", each.id, "status", each.status, "reason", each.reason);
    }
    report_.criteria = std::move(judgement.results);
    report_.judgeFailure = std::move(judgement.failure);
  }

  // Whether the agent shall mend what was found.
  bool review() {
    auto review = deps_.review(work_->diff, !report_.isUntested());
    if (context_.ended()) return true;
    report_.gateVerdict = review.verdict;
    report_.gateDegraded = review.degraded;
    report_.gateReviewer = review.reviewer;
    report_.gateFindings = review.findings;
    tell("gate", "verdict", review.verdict, "degraded", review.degraded, "reviewer", review.reviewer, "findings",
         summarizeFindings(review.findings));
    if (review.error) return false;  // which no agent can mend
    auto most = std::clamp<std::int64_t>(caps_.maxReviewRemediations, 0, 10);
    if (review.passed() || report_.reviewRemediations >= most || isLast()) return false;
    tell("remediation", "attempt", ++report_.reviewRemediations, "max", most);
    return mustMend_ = true;
  }

  void check() {
    report_.checkOutcomes = deps_.checks(work_->diff, verificationIn(linesJudged));
    for (const auto& each : report_.checkOutcomes) {
      tell("check", "skillId", each.skillID, "passed", each.passed, "reason", each.reason);
    }
  }

  bool failed(const Error& error) {
    if (!context_.ended()) report_.agentError = error.text();
    return false;
  }

  bool couldNotSave(std::string_view step) {
    if (work_.error().is(unfinished) && !isLast()) return true;  // the next task tells of it
    return failed(work_.error().in(step));
  }

  // Once, an agent may have ended its turn with a question, or believed that it was done.
  bool isStuck() const { return idle_ > 1; }
  bool isLast() const { return isStuck() || report_.iterations >= caps_.maxIterations; }

  std::string nextTask();

  void tellCommand(const BuildCheckResult& outcome) {
    tell("test", "cmd", outcome.command, "ok", outcome.passed, "output", tailLines(outcome.output, linesShown));
  }
  void tell(std::string_view type, const auto&... members) {
    deps_.emitFrame(json::encode(json::object("type", type, members...)));
  }

  const Context& context_;
  const RunRecord& run_;
  const BuildCaps& caps_;
  AutoBuildDeps& deps_;
  BuildReport report_;
  Result<Snapshot> work_;  // as it is by now, or why it can't be committed
  BuildCheckResult installed_, built_, tested_;
  bool mustMend_ = false;  // what the last review has found
  std::string verdict_;    // on what the agent has left; what the commands write changes with each iteration
  int idle_ = 0;           // iterations, up to now, in which neither has changed
};

// The findings of a review, for the agent.
std::string feedbackOf(const std::vector<ReviewFinding>& findings) {
  std::string lines;
  for (const auto& [severity, message] : findings) lines += fmt::format("- {}: {}\n", nameOf(severity), message);
  if (!lines.empty()) return lines;
  return "- The independent reviewer returned must-fix without structured findings. Re-check the full diff against "
         "repository rules.\n";
}

// The agent's prompt. The report and `verification` are those of the iteration before.
std::string buildAgentTask(const RunRecord& run, const BuildReport& report, std::string_view verification) {
  std::string task = fmt::format(
      "You are implementing this spec on the current branch. Make the code changes needed to satisfy every acceptance "
      "criterion and make the build and tests pass.\n\n"
      "HOW TO WORK EFFICIENTLY:\n"
      "- Make the necessary edits directly. Do not re-read a file you just wrote or re-run git status/git diff "
      "repeatedly to confirm your own edits.\n"
      "{}\n"
      "- Wait for commands and helpers that you have begun: they end with your turn, and would leave half a build.\n"
      "- Nobody answers what you ask when you end the turn: decide by yourself, and say what you have decided.\n"
      "- Packages that you add to the project's list are installed after this turn, should you have no network.\n"
      "- Do not commit; the harness commits and opens the PR for you.\n"
      "- Work in this folder, on its branch: nothing else is looked at.\n"
      "- When the edits are in place, end the turn. Do not keep exploring.\n\n"
      "SPEC:\n{}\n\nACCEPTANCE CRITERIA:\n",
      text::isBlank(run.build.testCmd)
          ? "- Nobody else tests your changes, so do that yourself before you stop."
          : "- Run the test command at most once to sanity-check, then stop. A separate gate runs the full "
            "build and tests after this turn.",
      text::trim(run.build.spec));
  auto out = std::back_inserter(task);
  for (const auto& criterion : run.build.criteria) fmt::format_to(out, "- {}\n", criterion.text);
  if (report.iterations <= 1) return task;
  fmt::format_to(out, "\nThis is iteration {}. Previous attempt did not fully pass.\n", report.iterations);
  std::string unmet;
  for (const auto& result : report.criteria.value_or(std::vector<CriterionResult>())) {
    if (!result.isMet()) unmet += fmt::format("- {} ({})\n", result.text, result.reason);
  }
  if (!unmet.empty()) fmt::format_to(out, "Still unmet:\n{}", unmet);
  if (!verification.empty()) fmt::format_to(out, "\nLatest test output:\n{}\n", verification);
  return task;
}

std::string Loop::nextTask() {
  auto task = buildAgentTask(run_, report_, verificationIn(linesShown));
  if (!work_ && work_.error().is(unfinished)) {
    task += fmt::format("\nWHAT YOU HAVE LEFT COULD NOT BE COMMITTED:\n{}\nBring that to an end, then stop.\n",
                        work_.error().text());
  }
  for (const auto* step : {&built_, &tested_}) {
    if (step->passed || !step->isGuess) continue;
    task += fmt::format(
        "\nNobody has named the command `{}`: it is the usual one for such projects. If this one needs another, leave "
        "the project as it is, and name that in your last words.\n",
        step->command);
    break;
  }
  if (std::exchange(mustMend_, false)) {
    task += fmt::format(
        "\nINDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n{}Address every finding, then stop so the harness can rebuild, "
        "retest, and review again.\n",
        feedbackOf(report_.gateFindings));
  }
  return task;
}

}  // namespace

BuildReport autonomousLoop(const Context& context, const RunRecord& run, const BuildCaps& caps, AutoBuildDeps& deps) {
  return Loop(context, run, caps, deps).run();
}

}  // namespace pelora::agents

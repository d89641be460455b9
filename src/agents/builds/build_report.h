#pragma once

#include "agents/roles/checks.h"
#include "agents/roles/judge.h"

namespace pelora::agents {

struct BuildCheckResult {
  std::string command, output;
  bool passed = false;
  bool isGuess = false;  // nobody has named the command

  // For a list of what has failed.
  std::string_view doubt() const { return isGuess ? "Pelora's guess: name another command if yours differs" : ""; }

  void members(auto&& json) {
    json("cmd", command);
    json("ok", passed);
    json("output", output, json::OmitEmpty);
    json("isGuess", isGuess, json::OmitEmpty);
  }
};

// Why a build has ended before its end; none where it was cut off.
enum class StopReason { none, timeLimit, cancelled };  // the last by the user
constexpr auto namesOf(StopReason) { return names("", "time_limit", "cancelled"); }

// What a build has come to. It is kept with the run, and sent to whoever asked for it.
struct BuildReport {
  std::optional<std::vector<CriterionResult>> criteria;  // none as long as nobody has judged them
  bool testsPassed = false, buildPassed = false;
  std::int64_t iterations = 0;
  bool stopped = false;
  StopReason stopReason = StopReason::none;
  // With the last 40 lines of the output. The first is of the packages if those can't be installed.
  std::optional<BuildCheckResult> buildResult, testResult;
  std::string missing;     // what of the project wasn't there, such as packages that can't be installed
  std::string agentError;  // why an iteration couldn't go on
  std::string unanswered;  // what its agent has asked or said instead of a change
  ReviewVerdict gateVerdict = ReviewVerdict::none;
  bool gateDegraded = false;
  std::string gateReviewer;
  std::vector<ReviewFinding> gateFindings;
  std::vector<CheckSkillOutcome> checkOutcomes;
  std::int64_t reviewRemediations = 0;
  json::Raw lifecycleEvidence;  // a list

  std::string judgedCommit;  // the one that was tested and judged; empty when there is a later one
  std::string judgeFailure;  // why nobody could judge its criteria

  // Tests count as passed where none have run, which nobody should believe.
  bool isUntested() const { return testsPassed && !testResult; }

  // Unless this is the commit that was judged, nothing counts as met or passed any more.
  void keepOnlyFor(std::string_view commit);

  // What has kept the agent from its work; empty if nothing has.
  const std::string& trouble() const { return unanswered.empty() ? agentError : unanswered; }

  // What is missing, for the user, each on a new line: "\n- `make test` fails". Empty where all is met and passed.
  std::string unfinished() const;

  void members(auto&& json) {
    json("criteria", criteria);
    json("testsPassed", testsPassed);
    json("buildPassed", buildPassed);
    json("iterations", iterations);
    json("stopped", stopped);
    json("stopReason", stopReason, json::OmitEmpty);
    json("buildResult", buildResult, json::OmitEmpty);
    json("testResult", testResult, json::OmitEmpty);
    json("missing", missing, json::OmitEmpty);
    json("agentError", agentError, json::OmitEmpty);
    json("unanswered", unanswered, json::OmitEmpty);
    json("gateVerdict", gateVerdict, json::OmitEmpty);
    json("gateDegraded", gateDegraded, json::OmitEmpty);
    json("gateReviewer", gateReviewer, json::OmitEmpty);
    json("gateFindings", gateFindings, json::OmitEmpty);
    json("checkOutcomes", checkOutcomes, json::OmitEmpty);
    json("reviewRemediations", reviewRemediations, json::OmitEmpty);
    json("lifecycleEvidence", lifecycleEvidence, json::OmitEmpty);
  }
};

// What people and models are told of an untested build.
inline constexpr auto noTests = "No tests have run: there is no command for them, or it has found none.";

// A report as a frame. It has every member, where the record leaves out empty ones.
std::string reportFrame(const BuildReport& report);

// Whether a build has come to its end, or to that of its time, rather than being cut off.
bool hasResult(const RunRecord& run);

// Marks the report of a build whose context has ended.
void stopBuildReport(BuildReport& report, const Context& context);

}  // namespace pelora::agents

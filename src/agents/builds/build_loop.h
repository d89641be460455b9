#pragma once

#include <functional>

#include "agents/builds/build_report.h"

namespace pelora::agents {

// What a build is to reach, and how long it may try.
struct BuildGoal {
  std::string spec;
  std::vector<AcceptanceCriterion> criteria;
  std::string buildCmd, testCmd;  // either may be empty
  std::int64_t maxIterations = 0, maxReviewRemediations = 0;
  std::string unsaved = {};  // why something can't be committed that an earlier build has left
};

struct CommandOutcome {
  std::string command, output;
  bool passed = false;
};

// The steps of an iteration. All but the first five are optional. Each returns soon after its context has ended. When
// `commit` or `diff` fails with `unfinished`, as during a rebase, the next iteration has the agent finish that.
struct AutoBuildDeps {
  std::function<Result<>(const Context& context, const std::string& task)> runAgent;
  std::function<CommandOutcome(const Context& context, const std::string& command)> runCmd;
  std::function<Result<std::string>(const Context& context)> commit;  // all changes; gives the last commit
  std::function<Result<std::string>(const Context& context)> diff;    // of the branch since its base
  std::function<Judgement(const Context& context, std::string_view diff, std::string_view verification)> judge;

  std::function<std::optional<CommandOutcome>(const Context& context)>
      prepare;  // installs packages if the project needs others by now
  std::function<ReviewResult(const Context& context, std::string_view diff)> review;
  std::function<std::vector<CheckSkillOutcome>(const Context& context, std::string_view diff,
                                               std::string_view verification)>
      checks;
};

// For those who follow the build. Each frame is one JSON object.
struct BuildFrames {
  std::function<void(std::string json)> frame;
  std::function<void(std::string_view text)> text;
  std::function<void(const BuildReport& soFar)> iteration = {};  // as each begins
};

// Has the agent work, tests and judges the result, and repeats that with what is missing until all is met, there are no
// iterations left, or the context ends. Failures stand in the report.
BuildReport autonomousLoop(const Context& context, const BuildGoal& goal, const AutoBuildDeps& deps,
                           const BuildFrames& frames);

// A report as a frame. It has every member, where the record leaves out empty ones.
std::string reportFrame(const BuildReport& report);

// The agent's prompt. `results` and `verification` are those of the iteration before.
std::string buildAgentTask(const BuildGoal& goal, const std::vector<CriterionResult>& results,
                           std::string_view verification, std::int64_t iteration);

// Marks the report of a build whose context has ended.
void stopBuildReport(BuildReport& report, const Context& context);

}  // namespace pelora::agents

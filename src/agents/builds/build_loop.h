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

// Whatever the loop has done. All but the first five may be missing. Each ends soon after its context. What `commit`
// and `diff` call `unfinished`, the agent is told to bring to an end.
struct AutoBuildDeps {
  std::function<Result<>(const Context& context, const std::string& task)> runAgent;
  std::function<CommandOutcome(const Context& context, const std::string& command)> runCmd;
  std::function<Result<std::string>(const Context& context)> commit;  // all that isn't; gives the last commit
  std::function<Result<std::string>(const Context& context)> diff;    // of the branch since its base
  std::function<Judgement(const Context& context, std::string_view diff, std::string_view verification)> judge;

  std::function<std::optional<CommandOutcome>(const Context& context)>
      prepare;  // installs packages when others are due
  std::function<ReviewResult(const Context& context, std::string_view diff)> review;
  std::function<std::vector<CheckSkillOutcome>(const Context& context, std::string_view diff,
                                               std::string_view verification)>
      checks;
  std::function<json::Raw()> lifecycleEvidence;  // the list of what the roles have left so far
};

// Tells what happens to whoever follows the build: each frame is one JSON object.
struct BuildFrames {
  std::function<void(std::string json)> frame;
  std::function<void(std::string_view text)> text;
  std::function<void(const BuildReport& soFar)> iteration = {};  // as each begins
};

// Has the agent work, looks at the result, and lets it go on with what is missing, until all is met, nothing more may
// be tried, or the context ends. It never fails: the report tells. That is about its `judgedCommit` alone.
BuildReport autonomousLoop(const Context& context, const BuildGoal& goal, const AutoBuildDeps& deps,
                           const BuildFrames& frames);

// Tells a report with every member, where the report itself leaves the empty ones out.
std::string reportFrame(const BuildReport& report);

// What the agent is told. `results` and `verification` are those of the iteration before.
std::string buildAgentTask(const BuildGoal& goal, const std::vector<CriterionResult>& results,
                           std::string_view verification, std::int64_t iteration);

// Why the work on a build has ended before its time.
void stopBuildReport(BuildReport& report, const Context& context);

}  // namespace pelora::agents

#pragma once

#include "agents/builds/build_report.h"
#include "agents/builds/build_request.h"

namespace pelora::agents {

// A branch with everything that is there committed.
struct Snapshot {
  std::string commit;  // its last one
  std::string diff;    // since its base
};

// The steps of an iteration, in their order. Only tests have others than BuildWorker's. Each returns soon after the
// build's context has ended.
class AutoBuildDeps {
 public:
  virtual ~AutoBuildDeps() = default;

  virtual void beginIteration(const BuildReport& soFar) = 0;
  virtual Result<> runAgent(const std::string& task) = 0;
  // Fails with `unfinished` when the agent has to finish something first, such as a rebase.
  virtual Result<Snapshot> snapshot() = 0;
  // Installs packages if the project needs others by now. Nothing when that fails through no fault of the agent.
  virtual std::optional<BuildCheckResult> prepare() = 0;
  virtual BuildCheckResult runCmd(const std::string& command) = 0;
  virtual Judgement judge(std::string_view diff, std::string_view verification) = 0;
  virtual ReviewResult review(std::string_view diff, bool isTested) = 0;
  virtual std::vector<CheckSkillOutcome> checks(std::string_view diff, std::string_view verification) = 0;

  virtual void emitFrame(const std::string& json) = 0;  // one object, for those who follow the build
};

// Has the agent work, tests and judges the result, and repeats that with what is missing until all is met, there are no
// iterations left, or the context ends. Failures stand in the report. The run has the specification, the criteria and
// the commands.
BuildReport autonomousLoop(const Context& context, const RunRecord& run, const BuildCaps& caps, AutoBuildDeps& deps);

}  // namespace pelora::agents

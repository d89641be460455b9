#pragma once

#include "agents/builds/build_loop.h"
#include "agents/builds/build_request.h"
#include "agents/runs/run_worker.h"

namespace pelora::agents {

// Does the work of a build, from its worktree to its report.
class BuildWorker {
 public:
  // `context` is the run's, from AgentRun::begin(). Nothing in the request is wrong or missing.
  BuildWorker(Bridge& bridge, Roles& roles, const AgentTurns& turns, const Context& context,
              std::shared_ptr<AgentRun> run, BuildRequest request, std::shared_ptr<Generation> generation,
              Duration pause)
      : bridge_(bridge),
        roles_(roles),
        turns_(turns),
        context_(context),
        run_(std::move(run)),
        request_(std::move(request)),
        generation_(std::move(generation)),
        pause_(pause),
        inputs_(run_->inputs()),
        emit_(emitterOf(generation_, inputs_)) {}

  RunEnding work(const std::function<void(std::int64_t iteration)>& onIteration);

 private:
  Result<> prepare();
  Result<> pinCommands();
  void tellPlanner();
  std::string unsavedWork();
  BuildReport iterate(const std::function<void(std::int64_t iteration)>& onIteration);
  Result<> conclude(BuildReport& report, bool hasBegun);
  RunEnding endingOf(const BuildReport& report, const Result<>& collected) const;

  // What the loop has done.
  AutoBuildDeps collaborators();
  Result<> runAgent(const Context& context, const std::string& task);
  Result<> takeTurn(const Context& context, const std::string& task);
  std::function<bool(const Error& error)> patience() const;
  Result<std::string> commit(const Context& context);
  Result<bool> commitAll(const Context& context, const std::string& message);
  bool isAsCommitted(const Context& context) const;
  Result<std::string> diff(const Context& context);
  std::optional<CommandOutcome> refreshDependencies(const Context& context);
  ReviewResult review(const Context& context, std::string_view diff);
  std::vector<CheckSkillOutcome> check(const Context& context, std::string_view diff, std::string_view verification);

  RoleTask taskFor(const std::string& program, const std::string& model) const;
  Result<std::vector<RoleSkill>> skills(const Context& context, const std::vector<std::uint64_t>& ids) const;
  void keep(const LifecycleStageEvidence& evidence);
  void noteProgress(BuildReport soFar) const;
  void warn(const std::string& message);

  Bridge& bridge_;
  Roles& roles_;
  const AgentTurns& turns_;
  const Context context_;
  const std::shared_ptr<AgentRun> run_;
  const BuildRequest request_;
  const std::shared_ptr<Generation> generation_;
  const Duration pause_;
  const std::shared_ptr<const RunInputs> inputs_;
  const Emit emit_;
  fs::path project_;  // in its worktree, where the commands run
  ReviewCriteria criteria_;
  std::string commit_;  // the last one, until the agent goes on
  bool goesOn_ = false, hasInstalled_ = false, hasWorked_ = false;
  std::optional<Error> stillAtWork_;  // an agent that nobody could end
};

}  // namespace pelora::agents

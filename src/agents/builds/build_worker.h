#pragma once

#include <map>
#include <set>

#include "agents/builds/build_loop.h"
#include "agents/builds/build_request.h"
#include "agents/runs/run_worker.h"

namespace pelora::agents {

// Does the work of a build, from its worktree to its report.
class BuildWorker : AutoBuildDeps {
 public:
  // `context` is the run's, from AgentRun::begin(). Nothing in the request is wrong or missing.
  BuildWorker(Bridge& bridge, Roles& roles, const AgentDrivers& drivers, const Context& context,
              std::shared_ptr<AgentRun> run, BuildRequest request, std::shared_ptr<Generation> generation,
              Duration pause, std::function<void(std::int64_t iteration)> onIteration)
      : bridge_(bridge),
        roles_(roles),
        drivers_(drivers),
        context_(context),
        run_(std::move(run)),
        request_(std::move(request)),
        generation_(std::move(generation)),
        pause_(pause),
        onIteration_(std::move(onIteration)),
        inputs_(run_->inputs()),
        emit_(emitterOf(generation_, inputs_)) {}

  RunEnding work();

 private:
  Result<> setUp();
  Result<> pinCommands();
  void tellPlanner();
  Result<> conclude(BuildReport& report, bool hasBegun);
  RunEnding endingOf(const BuildReport& report, const Result<>& collected) const;

  // The steps of an iteration, and what they need.
  void beginIteration(const BuildReport& soFar) override;
  Result<> runAgent(const std::string& task) override;
  Result<> takeTurn(const std::string& task);
  Result<Snapshot> snapshot() override;
  Result<bool> commitAll(const Context& context, const std::string& message);
  bool isAsCommitted(const Context& context) const;
  std::optional<CommandOutcome> prepare() override;
  CommandOutcome runCmd(const std::string& command) override;
  Judgement judge(std::string_view diff, std::string_view verification) override;
  ReviewResult review(std::string_view diff) override;
  std::vector<CheckSkillOutcome> checks(std::string_view diff, std::string_view verification) override;
  void emitFrame(const std::string& json) override;

  std::function<bool(const Error& error)> patience();
  template <class Call>
  auto persist(const Call& call) -> decltype(call());
  RoleTask taskFor(const std::string& program, const std::string& model);
  Result<std::vector<RoleSkill>> skills(const std::vector<std::uint64_t>& ids);
  void keep(const LifecycleStageEvidence& evidence);
  void warn(const std::string& message);

  Bridge& bridge_;
  Roles& roles_;
  const AgentDrivers& drivers_;
  const Context context_;
  const std::shared_ptr<AgentRun> run_;
  const BuildRequest request_;
  const std::shared_ptr<Generation> generation_;
  const Duration pause_;
  const std::function<void(std::int64_t iteration)> onIteration_;
  const std::shared_ptr<const RunInputs> inputs_;
  const Emit emit_;
  // By the time of the review, another workspace may be open.
  const SignedInAs asker_{request_.asker};
  std::map<std::vector<std::uint64_t>, std::vector<RoleSkill>> skills_;
  fs::path project_;  // in its worktree, where the commands run
  ReviewCriteria criteria_;
  Snapshot saved_;  // the last one, until the agent goes on
  std::set<std::string> warned_;
  bool hasInstalled_ = false, hasWorked_ = false;
  std::optional<Error> stillAtWork_;  // an agent that nobody could end
  std::string lacks_;                 // what of the user's isn't in the worktree, for its agent
  std::string trouble_;               // what the present step waits for, or has waited for
};

}  // namespace pelora::agents

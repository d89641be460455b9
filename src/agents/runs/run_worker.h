#pragma once

#include <vector>

#include "agents/runs/run_ending.h"

namespace pelora::agents {

// The first that takes a run does its turns. They live as long as the daemon.
using AgentDrivers = std::vector<AgentDriver*>;

// The error is for the user.
Result<AgentDriver*> findDriver(const RunRecord& run, const AgentDrivers& drivers);

// For TurnTask::onContainerLeft: notes it in the run's record.
std::function<void(bool isLeft)> noteContainerOf(std::shared_ptr<AgentRun> run);

// Does the work of a run: prepares its workspace, has the agent do its turn, and commits the changes.
class RunWorker {
 public:
  // `context` is the run's, from AgentRun::begin().
  RunWorker(Bridge& bridge, const AgentDrivers& drivers, const Context& context, std::shared_ptr<AgentRun> run,
            std::shared_ptr<Generation> generation)
      : bridge_(bridge),
        drivers_(drivers),
        context_(context),
        run_(std::move(run)),
        generation_(std::move(generation)),
        inputs_(run_->inputs()),
        emit_(emitterOf(generation_, inputs_)) {}

  RunEnding work();

 private:
  Result<> prepare();
  Result<> takeTurn();
  RunEnding endingOf(const Result<>& worked, const Result<>& collected) const;

  bool isAsk() const { return run_->record().isAsk(); }
  void report(const std::string& progress);

  Bridge& bridge_;
  const AgentDrivers& drivers_;
  const Context context_;
  const std::shared_ptr<AgentRun> run_;
  const std::shared_ptr<Generation> generation_;
  const std::shared_ptr<const RunInputs> inputs_;
  const Emit emit_;
  bool turnBegun_ = false;
  std::string lastWords_, lacks_;
};

}  // namespace pelora::agents

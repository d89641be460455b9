#pragma once

#include <vector>

#include "agents/runs/run_ending.h"

namespace pelora::agents {

// The ways to do a turn, in the order in which they are asked. They live as long as the daemon.
using AgentTurns = std::vector<AgentTurn*>;

// The first that takes the run. The error is for the user.
Result<AgentTurn*> wayOf(const RunRecord& run, const AgentTurns& turns);

// Has the run's record tell whether its container is still there (TurnTask::onContainerLeft).
std::function<void(bool isLeft)> noteContainerOf(std::shared_ptr<AgentRun> run);

// Does the work of a run: its workspace, the agent's turn, and the commit of what that has changed.
class RunWorker {
 public:
  // `context` is the run's, from AgentRun::begin().
  RunWorker(Bridge& bridge, const AgentTurns& turns, const Context& context, std::shared_ptr<AgentRun> run,
            std::shared_ptr<Generation> generation)
      : bridge_(bridge),
        turns_(turns),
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
  void tell(const std::string& progress);

  Bridge& bridge_;
  const AgentTurns& turns_;
  const Context context_;
  const std::shared_ptr<AgentRun> run_;
  const std::shared_ptr<Generation> generation_;
  const std::shared_ptr<const RunInputs> inputs_;
  const Emit emit_;
  bool turnBegun_ = false;
  std::string lastWords_;
};

}  // namespace pelora::agents

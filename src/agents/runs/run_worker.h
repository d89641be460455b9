#pragma once

#include <optional>
#include <vector>

#include "agents/runs/run_ending.h"
#include "chat/answers.h"

namespace pelora::agents {

// The ways to do a turn, in the order in which they are asked. They live as long as the daemon.
using AgentTurns = std::vector<AgentTurn*>;

// The first that takes the run. The error is for the user.
Result<AgentTurn*> wayOf(const RunRecord& run, const AgentTurns& turns);

// Tells text to those who follow the run, here or elsewhere.
Emit emitterOf(std::shared_ptr<Generation> generation, std::shared_ptr<const RunInputs> order);

// For the commit of what an agent has left. Git waits for ever at a pipe that lies in the place of a ".gitignore".
inline constexpr Duration collectingTime = 10min;

// Carries a run out: its workspace, the agent's turn, the commit of what that has changed, and the end, which is told
// once and to everybody.
class RunWorker {
 public:
  // `context` is the run's, from AgentRun::begin().
  RunWorker(Bridge& bridge, chat::Answers& answers, const AgentTurns& turns, const Context& context,
            std::shared_ptr<AgentRun> run, std::shared_ptr<Generation> generation)
      : bridge_(bridge),
        answers_(answers),
        turns_(turns),
        context_(context),
        run_(std::move(run)),
        generation_(std::move(generation)),
        order_(run_->order()),
        credentials_(run_->credentials()),
        emit_(emitterOf(generation_, order_)) {}

  void carryOut();

 private:
  RunEnding work();
  Result<> prepare();
  Result<> takeTurn();
  RunEnding endingOf(const Result<>& worked, const Result<>& collected) const;
  std::string lastWordsFor(const RunEnding& ending) const;

  bool isAsk() const { return run_->record().mode == "ask"; }
  void tell(const std::string& progress);

  Bridge& bridge_;
  chat::Answers& answers_;
  const AgentTurns& turns_;
  const Context context_;
  const std::shared_ptr<AgentRun> run_;
  const std::shared_ptr<Generation> generation_;
  const std::shared_ptr<const RunInputs> order_;
  const std::shared_ptr<const RunCredentials> credentials_;
  const Emit emit_;
  bool turnBegun_ = false;
  std::string lastWords_;
};

}  // namespace pelora::agents

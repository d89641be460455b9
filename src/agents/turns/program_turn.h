#pragma once

#include "agents/runs/agent_program.h"
#include "agents/runs/agent_turn.h"
#include "agents/turns/agent_sessions.h"

namespace pelora::agents {

// Does the turns of runs with the agent's program, started once for each. Claude and codex go on with what they
// remember of the run's conversation.
class ProgramTurn : public AgentTurn {
 public:
  explicit ProgramTurn(Launcher& launcher) : launcher_(launcher) {}

  bool takes(const RunRecord& run) const override { return run.transport.empty(); }

  Result<> run(const Context& context, const TurnTask& task) override;

 private:
  class Listener;

  Launcher& launcher_;
  AgentSessions sessions_;
};

}  // namespace pelora::agents

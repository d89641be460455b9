#pragma once

#include "agents/access/model_gateway.h"
#include "agents/turns/agent_driver.h"
#include "agents/turns/agent_program.h"
#include "agents/turns/agent_sessions.h"

namespace pelora::agents {

// Does the turns of runs with the agent's program, started once for each. Claude and codex go on with what they
// remember of the run's conversation, also after a new start of the bridge.
class ProgramDriver : public AgentDriver {
 public:
  ProgramDriver(Launcher& launcher, ModelGateway& gateway)
      : launcher_(launcher),
        gateway_(gateway),
        sessions_(launcher.bridge().config()->dataFolder() / "agent-sessions.json") {}

  bool takes(const RunRecord& run) const override { return !run.isInContainer(); }

  Result<> run(const Context& context, const TurnTask& task) override;

 private:
  Result<> attempt(const Context& context, const TurnTask& task, ProgramCall& call,
                   const std::optional<AgentSessions::Key>& key);

  Launcher& launcher_;
  ModelGateway& gateway_;
  AgentSessions sessions_;
};

}  // namespace pelora::agents

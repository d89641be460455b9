#pragma once

#include <memory>

#include "agents/access/model_gateway.h"
#include "agents/runs/run_registry.h"
#include "agents/sandbox/sandbox_session.h"
#include "agents/turns/agent_turn.h"
#include "base/kept_answer.h"

namespace pelora::agents {

// Does the turns of runs in containers, and answers the panel where the user sets these up. Any thread may call.
class SandboxTurn : public AgentTurn {
 public:
  // A container has `removalTime` to go before people are told, and once more when the bridge ends. An engine has twice
  // as long to begin after the bridge.
  SandboxTurn(Bridge& bridge, ModelGateway& gateway, models::Models& models, Duration removalTime = 30s);

  Room room(const RunRegistry& runs);

  bool takes(const RunRecord& run) const override { return run.isInContainer(); }

  Result<> run(const Context& context, const TurnTask& task) override;

  Result<> endLeftTurns(const Context& context) override;

  struct State {
    EngineInfo engine;
    bool hasImage = false;  // then all is ready
  };
  // As it was in the last 8 s, or when the engine last answered. Nobody waits for one that hangs.
  State state(const Context& context);

 private:
  Result<std::unique_ptr<SandboxSession>> startSandboxSession(const Context& context, const TurnTask& task);
  Result<> callUntilDone(const Context& context, const TurnTask& task, SandboxSession& session) const;
  void answerStatus(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs);
  void handlePreflight(http::Request& request, http::ResponseWriter& reply);
  void handlePullImage(http::Request& request, http::ResponseWriter& reply);
  void handleTestRun(http::Request& request, http::ResponseWriter& reply);
  void handleCloneProject(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs);
  State askEngine(const Context& context) const;
  Result<ContainerEngine> findEngine(const Context& context) const;

  Bridge& bridge_;
  ModelGateway& gateway_;
  models::Models& models_;
  const std::string image_;
  const Duration removalTime_;
  const Clock::time_point begun_ = Clock::now();

  KeptAnswer<State> state_;
};

}  // namespace pelora::agents

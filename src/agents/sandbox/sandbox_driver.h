#pragma once

#include "agents/access/model_gateway.h"
#include "agents/cli/launcher.h"
#include "agents/runs/run_registry.h"
#include "agents/sandbox/container_engine.h"
#include "agents/turns/agent_driver.h"
#include "base/kept_answer.h"
#include "models/models.h"

namespace pelora::agents {

// Does the turns of runs in containers, and answers the page where the user sets up sandboxes. Any thread may call.
class SandboxDriver : public AgentDriver {
 public:
  // A container may take `removalTime` to be removed before people are told, and once more when the bridge ends. An
  // engine may start up to twice as long after the bridge.
  SandboxDriver(Launcher& launcher, ModelGateway& gateway, models::Models& models, Duration removalTime = 30s);

  Room room(const RunRegistry& runs);

  bool takes(const RunRecord& run) const override { return run.isInContainer(); }

  Result<> run(const Context& context, const TurnTask& task) override;

  Result<std::vector<std::string>> endLeftTurns(const Context& context) override;

  struct State {
    EngineInfo engine;
    bool hasImage = false;  // then all is ready
  };
  // At most 8 s old, or from when the engine last answered. Never waits for an engine that hangs.
  State state(const Context& context);

 private:
  class SandboxSession;

  void answerStatus(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs);
  void handlePreflight(http::Request& request, http::ResponseWriter& reply);
  void handlePullImage(http::Request& request, http::ResponseWriter& reply);
  void handleTestRun(http::Request& request, http::ResponseWriter& reply);
  void handleCloneProject(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs);
  State askEngine(const Context& context) const;
  Result<ContainerEngine> findEngine(const Context& context) const;

  Launcher& launcher_;
  Bridge& bridge_;
  ModelGateway& gateway_;
  models::Models& models_;
  const std::string image_;
  const Duration removalTime_;
  const Clock::time_point begun_ = Clock::now();

  KeptAnswer<State> state_;
};

}  // namespace pelora::agents

#pragma once

#include <string>

#include "agents/access/broker.h"
#include "agents/access/model_gateway.h"
#include "agents/cli/launcher.h"
#include "agents/turns/agent_driver.h"
#include "agents/turns/chosen_model.h"

namespace pelora::agents {

// Does the turns of runs with OpenCode, each on a server of its own. A turn that stalls is stopped and begun anew, once
// by default. Any thread may call.
// OpencodeTurn does those of chats. It tells them in the events of all agents, which leave out what a run shows: its
// text names the files that are read and changed, and repeats errors word for word.
class OpencodeDriver : public AgentDriver {
 public:
  OpencodeDriver(Bridge& bridge, Launcher& launcher, Broker& broker, ModelGateway& gateway, models::Models& models,
                 std::string openRouterProbeURL = std::string(openRouterAPIBase) + "/key")
      : bridge_(bridge),
        launcher_(launcher),
        broker_(broker),
        gateway_(gateway),
        models_(models),
        openRouterProbeURL_(std::move(openRouterProbeURL)) {}

  bool takes(const RunRecord& run) const override { return run.cli == "opencode" && !run.isInContainer(); }
  Result<> run(const Context& context, const TurnTask& task) override;

 private:
  struct Work;
  Result<OpencodeModel> prepareModel(const Context& context, const ChosenModel& chosen, const TurnTask& task);
  Result<LentService> lendKey(OpencodeModel& model, const std::string& apiKey);
  Result<> attempt(const Context& context, const Work& work, int number);

  Bridge& bridge_;
  Launcher& launcher_;
  Broker& broker_;
  ModelGateway& gateway_;
  models::Models& models_;
  const std::string openRouterProbeURL_;
};

}  // namespace pelora::agents

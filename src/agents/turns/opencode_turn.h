#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "agents/access/broker.h"
#include "agents/managed/launcher.h"
#include "agents/runs/agent_turn.h"
#include "agents/runs/opencode_backend.h"

namespace pelora::agents {

struct OpencodeTask {
  std::string title;   // of its session
  std::string prompt;  // what OpenCode is to do
  fs::path folder;     // where
  EngineBackend engine;
  std::string reasoningEffort;  // as the request names it
  Asker asker;                  // whose posture holds
  Variables variables = {};     // for OpenCode, beside others
};

// Lets OpenCode do tasks of runs, each on a server of its own. Any thread may call.
class OpenCodeTurn : public AgentTurn {
 public:
  OpenCodeTurn(Bridge& bridge, Launcher& launcher, Broker& broker, models::Models& models,
               std::string openRouterProbeURL = std::string(openRouterAPIBase) + "/key")
      : bridge_(bridge),
        launcher_(launcher),
        broker_(broker),
        models_(models),
        openRouterProbeURL_(std::move(openRouterProbeURL)) {}

  bool takes(const RunRecord& run) const override { return run.cli == "opencode" && run.transport.empty(); }
  Result<> run(const Context& context, const TurnTask& task) override;

  // What OpenCode says and does, as text for people. Called on several threads.
  using Output = std::function<void(std::string_view text)>;

  // Until the task is done, or the context ends and with it all that OpenCode has started. A turn that stalls is
  // stopped and begun anew, once by default. The errors are for the user.
  Result<> run(const Context& context, const OpencodeTask& task, const Output& output);

 private:
  struct Work;
  Result<> attempt(const Context& context, const Work& work, int number);

  Bridge& bridge_;
  Launcher& launcher_;
  Broker& broker_;
  models::Models& models_;
  const std::string openRouterProbeURL_;
};

}  // namespace pelora::agents

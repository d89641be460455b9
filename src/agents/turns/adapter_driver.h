#pragma once

#include "agents/turns/agent_driver.h"
#include "runtime/open_turn.h"
#include "runtime/store.h"

namespace pelora::agents {

struct AdapterDriverTimes {
  Duration stop = 5s;     // for an agent to end a turn when it is told to
  Duration leave = 1min;  // for what is left of it then: an agent that hangs is killed after some 40 s
};

// Does the turns of runs that belong to an AI session with the adapters of the user's agents, as in a chat. The agent
// goes on with what it remembers of the run's conversation. Approvals and questions go through the broker.
class AdapterDriver : public AgentDriver {
 public:
  AdapterDriver(Bridge& bridge, runtime::Store& store, runtime::Adapters& providers, Broker& broker,
                AdapterDriverTimes times = {})
      : bridge_(bridge), store_(store), providers_(providers), broker_(broker), times_(times) {}

  // Not runs with a sign-in or model service of their own, which adapters know nothing of.
  bool takes(const RunRecord& run) const override;
  Result<> check(const RunRecord& run) const override;

  Result<> run(const Context& context, const TurnTask& task) override;

 private:
  Result<> begin(const Context& context, const TurnTask& task, runtime::OpenTurn& turn);
  void remember(const std::string& sessionRef, const TurnTask& task);

  Bridge& bridge_;
  runtime::Store& store_;
  runtime::Adapters& providers_;
  Broker& broker_;
  const AdapterDriverTimes times_;
};

}  // namespace pelora::agents

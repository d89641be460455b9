#pragma once

#include "agents/turns/agent_turn.h"
#include "runtime/store.h"

namespace pelora::agents {

// Does the turns of runs that belong to an AI session with the adapters of the user's agents, as in a chat. The agent
// goes on with what it remembers of the run's conversation. Approvals and questions go through the broker.
class AdapterTurn : public AgentTurn {
 public:
  AdapterTurn(Bridge& bridge, runtime::Store& store, runtime::Adapters& providers, Broker& broker)
      : bridge_(bridge), store_(store), providers_(providers), broker_(broker) {}

  // Not runs with a sign-in or model service of their own, which adapters know nothing of.
  bool takes(const RunRecord& run) const override;

  Result<> run(const Context& context, const TurnTask& task) override;

 private:
  Result<runtime::SessionHandle> begin(const Context& context, const TurnTask& task);
  Result<runtime::SessionHandle> open(const Context& context, const TurnTask& task, runtime::Adapter& adapter,
                                      runtime::ExecutionRequest request);

  Bridge& bridge_;
  runtime::Store& store_;
  runtime::Adapters& providers_;
  Broker& broker_;
};

// What an adapter wants to be allowed, as the broker's rules see it: a tool and its arguments.
std::pair<std::string, ToolInput> codeAgentApprovalSignals(const runtime::ApprovalEvent& approval,
                                                           const std::string& folder);

}  // namespace pelora::agents

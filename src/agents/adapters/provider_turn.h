#pragma once

#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/approvals.h"

namespace pelora::agents {

// What the turns of all agents have in common. Any thread may call.
class ProviderTurn : public runtime::RunningTurn {
 public:
  ProviderTurn(const Context& context, runtime::ExecutionRequest asked, std::string session,
               AgentEventStream::EventID eventID, std::shared_ptr<Approvals> approvals)
      : request(std::move(asked)),
        sessionID(std::move(session)),
        life(context.child()),
        events(life, request, std::move(eventID)),
        approvals_(std::move(approvals)) {}

  const runtime::ExecutionRequest request;
  std::string sessionID;  // the agent's own name for the conversation; set before the turn is attended to
  const Context life;     // ends with whoever started the turn, at any time, and when it shall stop
  const Event over;       // the agent has done with it
  const Event closed;     // nothing of it is left

  AgentEventStream events;

  // The last step: the events end.
  void close() {
    over.set();  // also where the agent has told no end
    events.close();
    closed.set();
  }

 protected:
  // Tells what the user has decided about an action.
  void emitDecision(const std::string& action, const runtime::ApprovalResolution& resolution) {
    const auto& [requestID, decision, scope] = resolution;
    events.emit("approval.resolved",
                {.approval = runtime::ApprovalEvent{
                     .requestID = requestID, .action = action, .decision = decision, .scope = scope}});
  }

  const std::shared_ptr<Approvals> approvals_;
};

}  // namespace pelora::agents

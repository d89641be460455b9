#pragma once

#include <memory>
#include <string>

#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/claude_protocol.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// One turn that claude does. What the helper tells about it becomes events, and what claude asks waits here for the
// user's answer. Any thread may call.
class ClaudeTurn {
 public:
  // `held` is what claude needs for as long as it works.
  ClaudeTurn(const Context& context, runtime::ExecutionRequest request, std::shared_ptr<void> held);

  const runtime::ExecutionRequest request;
  const Context life;    // ends with whoever started the turn, and with a stop
  const Context over;    // ends when claude has done with it
  const Context closed;  // ends after close()

  AgentEventStream events;
  WaitingRequests<std::string> waiting;  // the actions to approve, and the questions

  void hear(const ClaudeEvent& event);

  // The last step: what was held is let go, and the events end.
  void close();

 private:
  void tell(const ClaudeEvent& event);
  void askApproval(const ClaudePermission& permission);
  void askQuestion(const ClaudeQuestion& question);
  bool isNew(const std::string& requestID, Interaction kind, const std::string& what);

  std::shared_ptr<void> held_;
};

}  // namespace pelora::agents

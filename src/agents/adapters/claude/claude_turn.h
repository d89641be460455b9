#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/approvals.h"
#include "agents/adapters/claude/claude_helper.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// One turn that claude does. What the helper tells about it becomes events, and what claude asks waits here for the
// user's answer. Any thread may call.
class ClaudeTurn : public runtime::RunningTurn {
 public:
  // `held` is what claude needs for as long as it works.
  ClaudeTurn(const Context& context, ClaudeHelper& helper, runtime::ExecutionRequest request, std::string sessionID,
             std::shared_ptr<void> held, std::shared_ptr<Approvals> approvals);

  const runtime::ExecutionRequest request;
  const Context life;    // ends with whoever started the turn, and with a stop
  const Context over;    // ends when claude has done with it
  const Context closed;  // ends after close()

  AgentEventStream events;

  // Claude's own name for the conversation; of a new one it is empty until claude has begun.
  std::string sessionID() const;
  void setSessionID(std::string sessionID);
  bool excludes(const ClaudeTurn& other) const;  // there is one turn at a time in a segment, and in a conversation

  void hear(const ClaudeEvent& event);

  Result<> steer(const Context& context, const std::string& input) override;
  Result<> interrupt(const Context& context) override;
  Result<> stop(const Context& context) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

  // The last step: what was held is let go, and the events end.
  void close();

 private:
  // Something that claude waits for.
  struct Asked {
    std::string what;                                   // the action to approve, or the question
    std::vector<runtime::QuestionOption> options = {};  // with the labels as claude knows them
    runtime::AskedCall call = {};                       // to approve
  };

  void tell(const ClaudeEvent& event);
  void askApproval(const ClaudePermission& permission, const std::string& sessionID);
  void askQuestion(const ClaudeQuestion& question);
  bool isNew(const std::string& requestID, Interaction kind, Asked asked);
  Result<Asked> settle(const std::string& requestID, Interaction kind,
                       const std::function<Result<>(const Asked& asked)>& answer);

  ClaudeHelper& helper_;
  const std::shared_ptr<Approvals> approvals_;
  WaitingRequests<Asked> waiting_;
  mutable std::mutex mutex_;
  std::string sessionID_;
  std::shared_ptr<void> held_;
};

}  // namespace pelora::agents

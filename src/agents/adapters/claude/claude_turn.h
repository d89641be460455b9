#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "agents/adapters/claude/claude_helper.h"
#include "agents/adapters/provider_turn.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// One turn that claude does. What the helper tells about it becomes events, and what claude asks waits here for the
// user's answer. Any thread may call.
class ClaudeTurn : public ProviderTurn {
 public:
  ClaudeTurn(const Context& context, ClaudeHelper& helper, const runtime::ExecutionRequest& request,
             std::shared_ptr<Approvals> approvals);

  void onEvent(const ClaudeEvent& event);

  Result<> steer(const Context& context, const std::string& input) override;
  Result<> interrupt(const Context& context) override;
  Result<> stop(const Context& context) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

 private:
  // Something that claude waits for.
  struct Asked {
    std::string what;                                   // the action to approve, or the question
    std::vector<runtime::QuestionOption> options = {};  // with the labels as claude knows them
    runtime::AskedCall call = {};                       // to approve
  };

  void translate(const ClaudeEvent& event);
  void askApproval(const ClaudePermission& permission, const std::string& sessionID);
  void askQuestion(const ClaudeQuestion& question);
  bool isNew(const std::string& requestID, Interaction kind, Asked asked);

  ClaudeHelper& helper_;
  WaitingRequests<Asked> waiting_{over, "Claude interaction request is not pending"};
};

}  // namespace pelora::agents

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/claude_helper.h"
#include "agents/adapters/claude_turn.h"
#include "agents/adapters/turn_needs.h"
#include "base/tasks.h"

namespace pelora::agents {

struct ClaudeOptions {
  runtime::ProviderInstance instance;  // as it shall describe itself; what it can do, it says itself
  Command command;                     // the helper
  std::string workingDirectory;        // for turns that name none; as claude sees it
  AgentProcess::Log errorOutput;

  // Without the first there are no attachments, without the second no tools but claude's and the user's own.
  LoadFile attachment;
  GiveTools tools;
};

// Does AI turns with the user's `claude`.
class ClaudeAdapter : public AgentAdapter {
 public:
  static Result<std::shared_ptr<ClaudeAdapter>> start(ClaudeOptions options);
  ~ClaudeAdapter() override { (void)close(); }

  bool usable() const override { return !helper_->ended(); }

  Result<runtime::ProviderInstance> describe(const Context& context) override;
  Result<runtime::SessionHandle> start(const Context& context, const runtime::ExecutionRequest& request) override;
  Result<runtime::SessionHandle> resume(const Context& context, const runtime::ExecutionRequest& request) override;
  Result<> steer(const Context& context, const std::string& segmentID, const std::string& input) override;
  Result<> interrupt(const Context& context, const std::string& segmentID) override;
  Result<> stop(const Context& context, const std::string& segmentID) override;
  Result<> resolveApproval(const Context& context, const std::string& segmentID,
                           const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const std::string& segmentID,
                           const runtime::QuestionResolution& resolution) override;
  Result<> close() override;

 private:
  struct Running {
    std::shared_ptr<ClaudeTurn> turn;
    std::string sessionID;  // claude's own name for the conversation; empty until it has begun
  };

  ClaudeAdapter(ClaudeOptions options, std::unique_ptr<ClaudeHelper> helper)
      : options_(std::move(options)), helper_(std::move(helper)) {}

  Result<> ensureProtocol(const Context& context);
  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& asked, bool resumed);
  Result<std::vector<ClaudeAttachment>> attachmentsOf(const Context& context,
                                                      const runtime::ExecutionRequest& request) const;
  Result<> goOn(const std::shared_ptr<ClaudeTurn>& turn, const std::string& sessionID, const std::string& resumes);
  void attend(const std::shared_ptr<ClaudeTurn>& turn, const std::string& sessionID);

  Result<> add(const std::shared_ptr<ClaudeTurn>& turn, const std::string& resumes);
  void end(const std::shared_ptr<ClaudeTurn>& turn);
  Running find(const std::string& segmentID) const;
  Result<Running> active(const std::string& segmentID) const;

  const ClaudeOptions options_;
  const std::unique_ptr<ClaudeHelper> helper_;

  mutable std::mutex mutex_;
  std::map<std::string, Running> running_;  // by segment
  runtime::ProviderInstance catalogue_;     // the last description that was ready
  bool protocolVerified_ = false;

  Tasks tasks_;  // one a turn, which waits for its end
};

}  // namespace pelora::agents

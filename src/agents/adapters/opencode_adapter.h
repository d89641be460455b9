#pragma once

#include <map>
#include <mutex>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/opencode_turn.h"
#include "base/tasks.h"

namespace pelora::agents {

struct OpencodeOptions {
  std::string id, label, runnerID;
  std::string location = "desktop";
  std::string directory;  // where turns work that name no place, as the agent sees it
  std::function<Result<std::string>(const Context&)> server;  // the address of one that runs
  OpencodeTurn::LoadFile attachment = {};                     // without it there can't be any
  std::function<Result<OpencodeTools>(const Context&, const runtime::ExecutionRequest&)> tools = {};
};

// The user's OpenCode. All turns share one server, which outlives them: a session can go on as long as the server
// remembers it.
class OpencodeAdapter : public AgentAdapter {
 public:
  explicit OpencodeAdapter(OpencodeOptions options) : options_(std::move(options)) {}
  ~OpencodeAdapter() override { (void)close(); }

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
  using Turn = std::shared_ptr<OpencodeTurn>;

  runtime::RuntimeCapabilities capabilities() const;
  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request, bool resumed);
  Result<> launch(const std::string& segmentID, const Turn& turn, std::shared_ptr<void> tools);
  std::shared_ptr<OpencodeAllowances> allowedIn(const std::string& sessionID, const runtime::ExecutionRequest& request);
  void forget(const std::string& segmentID, const Turn& turn);
  Result<Turn> find(const std::string& segmentID, const char* otherwise) const;

  const OpencodeOptions options_;
  mutable std::mutex mutex_;
  std::map<std::string, Turn> turns_;                                   // by segment
  std::map<std::string, std::shared_ptr<OpencodeAllowances>> allowed_;  // by session and posture
  Tasks tasks_;                                                         // last: they use the rest
};

}  // namespace pelora::agents

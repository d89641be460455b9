#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "agents/adapters/approvals.h"
#include "agents/adapters/opencode/opencode_events.h"
#include "agents/adapters/turn_needs.h"

namespace pelora::agents {

// One turn: a prompt to a session of OpenCode's server, and what happens until it is answered. Any thread may call.
class OpencodeTurn : public runtime::RunningTurn {
 public:
  OpencodeTurn(const Context& context, runtime::ExecutionRequest request, OpencodeClient client, std::string sessionID,
               std::shared_ptr<Approvals> approvals, Duration longestSilence);

  // Until the turn ends, but for close().
  void run(const LoadFile& loadFile);
  void close();

  // When this fails, the server has refused, and the turn goes on.
  Result<> stop(const Context& context) override;
  Result<> interrupt(const Context& context) override;
  Result<> steer(const Context& context, const std::string& input) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

  // Without asking the server; run() sees to that.
  void cancel() { context_.cancel(); }
  bool awaitClosed(const Context& limit) const { return closed_.awaitEnd(limit); }

  bool excludes(const OpencodeTurn& other) const {
    return request_.segmentID == other.request_.segmentID || sessionID_ == other.sessionID_;
  }
  const std::shared_ptr<runtime::EventQueue>& events() const { return stream_.events(); }

 private:
  bool settle(const OpencodeAsked& asked, runtime::ApprovalEvent& approval) const;
  bool isAllowed(const OpencodeAsked& asked) const;
  Result<OpencodeAsked> takeAsked(const std::string& id, Interaction kind);
  OpencodePrompt promptWith(std::string text) const;
  Result<std::vector<OpencodeFile>> loadFiles(const LoadFile& loadFile) const;

  const runtime::ExecutionRequest request_;
  const OpencodeClient client_;
  const std::string sessionID_;
  const std::shared_ptr<Approvals> approvals_;

  const Context context_;
  const Context closed_;
  AgentEventStream stream_;
  StallWatch watch_;
  OpencodeEvents events_;
  std::atomic<bool> answered_ = false;

  mutable std::mutex mutex_;
  std::set<std::string> allowedCommands_;  // by the user, once
};

// A failure of the client, as it is told to the user.
Error opencodeError(const Error& error);

}  // namespace pelora::agents

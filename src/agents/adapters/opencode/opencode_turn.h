#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "agents/adapters/opencode/opencode_events.h"
#include "agents/adapters/provider_turn.h"
#include "agents/adapters/turn_needs.h"

namespace pelora::agents {

// One turn: a prompt to a session of OpenCode's server, and what happens until it is answered. Any thread may call.
class OpencodeTurn : public ProviderTurn {
 public:
  OpencodeTurn(const Context& context, const runtime::ExecutionRequest& request, OpencodeClient client,
               std::string sessionID, std::shared_ptr<Approvals> approvals, Duration longestSilence);

  // Until the turn ends, but for close().
  void run(const LoadFile& loadFile);

  // When this fails, the server has refused, and the turn goes on.
  Result<> stop(const Context& context) override;
  Result<> interrupt(const Context& context) override;
  Result<> steer(const Context& context, const std::string& input) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

 private:
  bool isOver() const { return over.ended() || life.ended(); }
  bool settle(const OpencodeAsked& asked, runtime::ApprovalEvent& approval) const;
  bool isAllowed(const OpencodeAsked& asked) const;
  Result<OpencodeAsked> takeAsked(const std::string& id, Interaction kind);
  OpencodePrompt promptWith(std::string text) const;
  Result<std::vector<OpencodeFile>> loadFiles(const LoadFile& loadFile) const;

  const OpencodeClient client_;
  StallWatch watch_;
  OpencodeEvents translation_;

  mutable std::mutex mutex_;
  std::set<std::string> allowedCommands_;  // by the user, once
};

// A failure of the client, as it is told to the user.
Error opencodeError(const Error& error);

}  // namespace pelora::agents

#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/claude/claude_helper.h"
#include "agents/adapters/claude/claude_turn.h"
#include "agents/adapters/running_turns.h"

namespace pelora::agents {

struct ClaudeOptions : AdapterOptions {
  Command command;  // the helper
  AgentProcess::Log errorOutput;
};

// Does AI turns with the user's `claude`. Requests come with their model controls resolved: a helper that was started
// anew has told no models yet.
class ClaudeAdapter : public AgentAdapter {
 public:
  using AgentAdapter::start;
  static Result<std::shared_ptr<ClaudeAdapter>> start(ClaudeOptions options);
  ~ClaudeAdapter() override;

  bool usable() const override { return !helper_->ended(); }

  Result<runtime::ProviderInstance> describe(const Context& context) override;

 private:
  ClaudeAdapter(ClaudeOptions options, std::unique_ptr<ClaudeHelper> helper)
      : options_(std::move(options)), helper_(std::move(helper)) {}

  Result<> ensureProtocol(const Context& context);
  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request,
                                       bool resumed) override;
  void stop(const std::string& sessionID);

  const ClaudeOptions options_;
  const std::unique_ptr<ClaudeHelper> helper_;

  RunningTurns<ClaudeTurn> turns_;
  std::atomic<bool> protocolVerified_ = false;
};

}  // namespace pelora::agents

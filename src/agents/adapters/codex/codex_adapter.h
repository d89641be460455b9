#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/codex/codex_turn.h"
#include "agents/adapters/running_turns.h"

namespace pelora::agents {

struct CodexOptions : AdapterOptions {
  Command command;                // codex app-server
  AgentProcess::Log errorOutput;  // lines for the logs; neither holds what was talked about
  AgentProcess::Log diagnostic = [](std::string_view) {};
  Duration reconcileInterval = 10s;  // after which a running turn is asked whether it still runs
};

// The user's codex as a provider. One process of it serves all sessions, for as long as the adapter lives. Requests
// come with their model controls resolved: a process that was started anew has told no models yet.
class CodexAdapter : public AgentAdapter {
 public:
  using AgentAdapter::start;
  // Starts codex, and doesn't wait for its answer.
  static Result<std::shared_ptr<CodexAdapter>> start(CodexOptions options);
  ~CodexAdapter() override;

  bool usable() const override { return !codex_->ended(); }
  bool refused() const override { return refused_; }
  Result<runtime::ProviderInstance> describe(const Context& context) override;

 private:
  using Turn = std::shared_ptr<CodexTurn>;

  CodexAdapter(CodexOptions options, std::unique_ptr<JSONRPCProcess> codex);
  void greet();
  Result<> greeted(const Result<std::string>& reply);
  void onMessage(const RPCMessage& message);
  void onExit();

  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request,
                                       bool resumed) override;
  runtime::ExecutionRequest withDefaults(const Context& context, runtime::ExecutionRequest request);
  Result<std::string> openThread(const Context& context, const std::string& threadID, const json::Raw& parameters);
  Result<> startTurn(const Context& context, const Turn& turn, const std::vector<TurnFile>& images);
  void attend(CodexTurn& turn);

  const CodexOptions options_;
  Greeting greeting_;
  RunningTurns<CodexTurn> turns_;

  std::atomic<bool> refused_ = false;

  std::unique_ptr<JSONRPCProcess> codex_;  // last: its thread uses the others
};

}  // namespace pelora::agents

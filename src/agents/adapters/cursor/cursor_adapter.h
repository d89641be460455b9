#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/cursor/cursor_turn.h"
#include "agents/adapters/running_turns.h"

namespace pelora::agents {

struct CursorOptions : AdapterOptions {
  Command command;                // cursor-agent acp
  AgentProcess::Log errorOutput;  // lines for the logs
  bool resumeVerified = false;    // this version of Cursor is known to go on with a session
  Duration haltTime = 10s;        // in which Cursor has to stop a turn
};

// The user's Cursor as a provider. One process of it serves all sessions, for as long as the adapter lives.
class CursorAdapter : public AgentAdapter {
 public:
  using AgentAdapter::start;
  // Starts Cursor, and doesn't wait for its answer.
  static Result<std::shared_ptr<CursorAdapter>> start(CursorOptions options);
  ~CursorAdapter() override;

  bool usable() const override { return !cursor_->ended(); }
  bool refused() const override { return refused_; }
  Result<runtime::ProviderInstance> describe(const Context& context) override;

 private:
  CursorAdapter(CursorOptions options, std::unique_ptr<JSONRPCProcess> cursor);
  void greet();
  Result<json::Raw> call(const Context& context, std::string_view method, const json::Value& parameters) {
    auto reply = cursor_->call(context, method, parameters);
    if (!reply && asksForSignIn(reply.error())) refused_ = true;
    return reply;
  }
  void onMessage(const RPCMessage& message);

  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request,
                                       bool resumed) override;
  void halt(CursorTurn& turn);

  const CursorOptions options_;

  Greeting greeting_;
  runtime::RuntimeCapabilities capabilities_;  // these two are to be read after the greeting
  std::string version_;

  std::atomic<std::uint64_t> lastEvent_ = 0;
  std::atomic<bool> refused_ = false;
  RunningTurns<CursorTurn> turns_{[this] { cursor_->endLeftCommands(); }};

  std::unique_ptr<JSONRPCProcess> cursor_;  // last: its thread uses the others
};

}  // namespace pelora::agents

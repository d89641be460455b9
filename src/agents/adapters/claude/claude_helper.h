#pragma once

#include <atomic>

#include "agents/adapters/agent_process.h"
#include "agents/adapters/claude/claude_protocol.h"

namespace pelora::agents {

// The helper program that drives the user's `claude`, several turns at a time. Any thread may call.
class ClaudeHelper {
 public:
  // Called on the one thread that reads what the helper writes.
  using OnEvent = std::function<void(const ClaudeEvent& event)>;

  static Result<std::unique_ptr<ClaudeHelper>> start(const Command& command, AgentProcess::Log log);
  ~ClaudeHelper() { close(); }

  Result<ClaudeHelperInfo> describe(const Context& context);

  // Returns claude's own name for the conversation; with one in the request, that one goes on. `onEvent` gets all
  // events up to the last one, which also comes when the helper ends. A turn that begins after the context has ended is
  // stopped.
  Result<std::string> begin(const Context& context, ClaudeTurnRequest request, OnEvent onEvent);

  // These fail with errors::closed once claude has done, and hears nothing any more.
  Result<> steer(const Context& context, const std::string& sessionID, const std::string& message);
  Result<> interrupt(const Context& context, const std::string& sessionID);
  Result<> resolvePermission(const Context& context, const std::string& sessionID, const std::string& requestID,
                             bool allows);
  // The same, but doesn't wait, so that it can be called where events are read. Claude is told why it may not.
  void decidePermission(const std::string& sessionID, const std::string& requestID, bool allows,
                        const std::string& reason);
  Result<> resolveQuestion(const Context& context, const std::string& sessionID, const std::string& requestID,
                           const std::string& answer);
  // Returns when nothing of the turn is left. Succeeds when it is over already.
  Result<> stop(const Context& context, const std::string& sessionID);

  bool ended() const { return process_->ended(); }
  void close() { process_->close(); }

 private:
  using Members = std::map<std::string, std::string>;

  ClaudeHelper() = default;
  std::string newID() { return std::to_string(++lastID_); }
  Result<std::string> call(const Context& context, std::string op, Members members);
  Result<> run(const Context& context, std::string op, Members members);
  void send(std::string op, Members members);
  Result<> onLine(std::string_view line);
  void dispatch(const std::string& turn, const ClaudeEvent& event);
  void failTurns();

  std::atomic<std::uint64_t> lastID_ = 0;
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<const OnEvent>> turns_;
  std::unique_ptr<AgentProcess> process_;  // last: its thread uses all the others
};

}  // namespace pelora::agents

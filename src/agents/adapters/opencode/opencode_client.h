#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/adapters/opencode/opencode_records.h"
#include "agents/adapters/turn_needs.h"
#include "base/context.h"

namespace pelora::agents {

// Failures of a client whose server has answered, but not with a success.
inline constexpr ErrorKind opencodeRefused{"refused by OpenCode"};
inline bool isRefusal(const Error& error) { return error.is(opencodeRefused) || error.is(errors::notFound); }

// Whether a session may do what fits the pattern: "allow", "ask" or "deny". The last rule that fits counts.
struct OpencodeRule {
  std::string permission, pattern, action;

  bool operator==(const OpencodeRule&) const = default;

  void members(auto&& json) {
    json("permission", permission);
    json("pattern", pattern);
    json("action", action);
  }
};

struct OpencodeSession {
  std::string id;
  std::string directory;  // where it works, whatever folder it is called from
  std::vector<OpencodeRule> permission;

  void members(auto&& json) {
    json("id", id);
    json("directory", directory);
    json("permission", permission);
  }
};

struct OpencodePrompt {
  std::string text;
  std::vector<TurnFile> files = {};
  std::string providerID = {}, modelID = {};  // without either the server chooses
  std::string variant = {};                   // how hard the model thinks, one of those that it offers
  std::string system = {};                    // what the model is told beforehand
};

struct OpencodeEvent {
  std::string type;
  opencode::Properties properties;
};

struct OpencodeListener {
  std::function<void()> onOpen = {};  // from now on no event is missed
  std::function<void(const OpencodeEvent& event)> onEvent;
  std::optional<Duration> longestSilence = {};  // then the stream fails with errors::timedOut
};

// OpenCode's server as seen from one working folder. A call lasts as long as its context, and a prompt as long as the
// agent works. Any thread may call.
class OpencodeClient {
 public:
  // How a refusal is told.
  using Refusal = std::function<std::string(int status, std::string_view body)>;

  OpencodeClient(std::string_view address, std::string directory, Refusal refusal);

  Result<OpencodeSession> createSession(const Context& context, std::string_view title,
                                        const std::vector<OpencodeRule>& permission = {}) const;
  // Fails with errors::notFound when the server has forgotten it.
  Result<OpencodeSession> session(const Context& context, std::string_view id) const;
  // Puts the rules behind those that the session has.
  Result<> permit(const Context& context, std::string_view sessionID,
                  const std::vector<OpencodeRule>& permission) const;

  // That a new session takes: "<provider>/<model>". One that goes on keeps the model of its last prompt.
  Result<std::string> usualModel(const Context& context) const;

  // A tool server that all sessions of the folder may use.
  Result<> addMCP(const Context& context, std::string_view name, const std::vector<std::string>& command) const;
  Result<> disconnectMCP(const Context& context, std::string_view name) const;

  // Waits for the end of the turn. The answer is the agent's last message, in JSON.
  Result<std::string> prompt(const Context& context, std::string_view sessionID, const OpencodePrompt& prompt) const;

  // These four give up after 10 s.
  // A turn that runs takes the prompt in.
  Result<> promptAsync(const Context& context, std::string_view sessionID, const OpencodePrompt& prompt) const;
  Result<> abort(const Context& context, std::string_view sessionID) const;
  // Allows it for this once: what OpenCode would allow always is more than the user has seen. An agent that is refused
  // something gets the reason.
  Result<> replyPermission(const Context& context, std::string_view sessionID, std::string_view requestID, bool allowed,
                           std::string_view reason = {}) const;
  // One answer for each question of the request.
  Result<> replyQuestion(const Context& context, std::string_view requestID,
                         const std::vector<std::string>& answers) const;

  // Tells the listener, on this thread, what happens in all sessions of the folder, until the server hangs up.
  Result<> events(const Context& context, const OpencodeListener& listener) const;

  // Fails with errors::notFound when the server doesn't know the page.
  Result<std::string> get(const Context& context, std::string_view path) const;

 private:
  struct Call;
  Result<std::string> ask(const Context& context, const Call& call) const;
  Result<> tell(const Context& context, const std::vector<Call>& calls) const;
  std::string url(std::string_view path) const;
  Error refused(int status, std::string_view body) const;

  std::string address_, directory_;
  Refusal refusal_;
};

// Until the server at `address` answers, for at most 30 s.
Result<> waitForOpencode(const Context& context, const std::string& address);

}  // namespace pelora::agents

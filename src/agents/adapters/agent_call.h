#pragma once

#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/json_rpc_process.h"

// Calls of agents that speak JSON-RPC. `agent` is the name that errors show: "Cursor".
namespace pelora::agents {

inline constexpr TextLimit agentTextLimit{.bytes = 16000};

inline std::string sanitizeAgentText(std::string_view text) { return sanitizeText(text, agentTextLimit); }

inline Error sanitizeAgentError(const Error& error, std::string_view agent) {
  if (error.is(errors::closed)) return Error(fmt::format("{} has ended", agent), error.kind());
  return sanitizeError(error, agentTextLimit, fmt::format("{} request failed", agent));
}

// For what an agent asks and nobody here can answer. Without an answer it would wait for ever.
inline const RPCError unsupportedRequest{.code = -32601, .message = "Unsupported server request"};

// An agent that doesn't answer for `limit` hangs, and is ended: what it does can't be stopped otherwise.
template <class Reply = json::Raw, class Parameters>
Result<Reply> callAgent(JSONRPCProcess& process, std::string_view agent, const Context& context,
                        std::string_view method, const Parameters& parameters, Duration limit = 60s) {
  auto inTime = context.within(limit);
  auto reply = process.call<Reply>(inTime, method, parameters);
  if (reply) return reply;
  if (inTime.ended() && !context.ended()) {
    process.close();
    return fail(errors::timedOut, "{} doesn't answer", agent);
  }
  return fail(sanitizeAgentError(reply.error(), agent));
}

// What came of the first words with an agent. Whoever needs the agent waits for them.
class Greeting {
 public:
  void end(Result<> outcome) {
    outcome_ = std::move(outcome);
    ended_.cancel();
  }

  // Fails as the greeting did. An agent that has let the time pass since its start hangs, and is ended.
  Result<> await(const Context& context, JSONRPCProcess& process, std::string_view agent) const {
    if (ended_.awaitEnd(context.until(started_ + 30s))) return outcome_;
    if (context.ended()) return fail(context.cause());
    process.close();
    return fail(errors::timedOut, "{} doesn't answer", agent);
  }

 private:
  const Clock::time_point started_ = Clock::now();
  const Context ended_;
  Result<> outcome_;  // to be read after that
};

}  // namespace pelora::agents

#pragma once

#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/json_rpc_process.h"

namespace pelora::agents {

inline constexpr TextLimit codexTextLimit{.bytes = 16000};

inline std::string sanitizeCodexText(std::string_view text) { return sanitizeText(text, codexTextLimit); }

inline Error sanitizeCodexError(const Error& error) {
  return sanitizeError(error, codexTextLimit, "Codex request failed");
}

// A codex that doesn't answer for `limit` hangs, and is ended: what it does can't be stopped otherwise.
template <class Reply = json::Raw, class Parameters>
Result<Reply> callCodex(JSONRPCProcess& codex, const Context& context, std::string_view method,
                        const Parameters& parameters, Duration limit = 60s) {
  auto inTime = context.within(limit);
  auto reply = codex.call<Reply>(inTime, method, parameters);
  if (reply) return reply;
  if (inTime.ended() && !context.ended()) {
    codex.close();
    return fail(errors::timedOut, "Codex doesn't answer");
  }
  return fail(sanitizeCodexError(reply.error()));
}

// Parameters of the calls about one turn.
struct CodexTurnID {
  std::string threadID, turnID;

  void members(auto&& json) {
    json("threadId", threadID);
    json("turnId", turnID, json::OmitEmpty);
  }
};

// Ends the tool servers of a thread. Otherwise they run as long as codex, and settings for a later turn, such as its
// tool servers, are passed over.
void unloadCodexThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID);

}  // namespace pelora::agents

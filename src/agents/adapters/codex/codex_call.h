#pragma once

#include "agents/adapters/agent_call.h"

namespace pelora::agents {

inline Error sanitizeCodexError(const Error& error) { return sanitizeAgentError(error, "Codex"); }

template <class Reply = json::Raw, class Parameters>
Result<Reply> callCodex(JSONRPCProcess& codex, const Context& context, std::string_view method,
                        const Parameters& parameters, Duration limit = 60s) {
  return callAgent<Reply>(codex, "Codex", context, method, parameters, limit);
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

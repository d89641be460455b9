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

// What codex tells about a turn, whole or in part.
struct CodexTurnEntry {
  struct Failure {
    std::string message;

    void members(auto&& json) { json("message", message); }
  };
  std::string id, status;
  std::optional<Failure> error;

  void members(auto&& json) {
    json("id", id);
    json("status", status);
    json("error", error);
  }
};

// The reply to calls about a thread.
struct CodexThreadReply {
  struct Status {
    std::string type;

    void members(auto&& json) { json("type", type); }
  };
  struct Thread {
    std::string id;
    Status status;
    std::vector<json::Raw> turns;  // entries, or what a later version has there

    void members(auto&& json) {
      json("id", id);
      json("status", status);
      json("turns", turns);
    }
  };
  Thread thread;

  void members(auto&& json) { json("thread", thread); }
};

// Has codex forget a thread until it goes on. Otherwise its tool servers and open files stay as long as codex runs, and
// settings for a later turn are passed over.
void unloadCodexThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID);

// Takes it out of the user's history, too.
void deleteCodexThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID);

}  // namespace pelora::agents

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace pelora::agents {

// What codex tells about a turn, whole or in part.
struct CodexTurnEntry {
  struct Failure {
    std::string message;
    json::Raw reason;  // a word, or an object with an HTTP status

    void members(auto&& json) {
      json("message", message);
      json("codexErrorInfo", reason);
    }
  };
  std::string id, status;
  std::optional<Failure> error;

  void members(auto&& json) {
    json("id", id);
    json("status", status);
    json("error", error);
  }
};

// Whether the model refuses what it was given. `codex exec` tells that only in the message.
bool isRefusal(const CodexTurnEntry::Failure& error);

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

}  // namespace pelora::agents

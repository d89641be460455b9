#pragma once

#include <string>

#include "base/json.h"

namespace pelora::agents {

// Why codex gives up a turn.
struct CodexFailure {
  std::string message;
  json::Raw reason;  // a word, or an object with an HTTP status

  void members(auto&& json) {
    json("message", message);
    json("codexErrorInfo", reason);
  }
};

// Whether the model refuses what it was given. `codex exec` tells that only in the message.
bool isRefusal(const CodexFailure& error);

}  // namespace pelora::agents

#pragma once

#include <string>
#include <vector>

#include "base/json.h"

// Messages of a chat as servers of the OpenAI protocol take and give them.
namespace pelora::chat {

struct ToolCall {
  struct Function {
    std::string name, arguments;  // JSON as the model wrote it, right or wrong

    void members(auto&& json) {
      json("name", name);
      json("arguments", arguments);
    }
  };
  std::string id, type = "function";
  Function function;

  void members(auto&& json) {
    json("id", id);
    json("type", type);
    json("function", function);
  }
};

struct ChatMessage {
  std::string role, content;
  std::vector<ToolCall> toolCalls = {};
  std::string toolCallID = {};  // which one this answers

  void members(auto&& json) {
    json("role", role);
    json("content", content);
    json("tool_calls", toolCalls, json::OmitEmpty);
    json("tool_call_id", toolCallID, json::OmitEmpty);
  }
};

// A chat's messages; those of the client pass through as they came.
using Messages = std::vector<json::Raw>;

inline void add(Messages& messages, const ChatMessage& message) { messages.push_back({json::encode(message)}); }

}  // namespace pelora::chat

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/context.h"
#include "chat/chat_message.h"
#include "http/client.h"
#include "models/model_servers.h"

// One question to a model server, and its answer.
namespace pelora::chat {

struct CompletionRequest {
  std::string model;
  bool stream = true;
  Messages messages;
  std::vector<json::Raw> tools;  // none: it may not use any
  json::Raw responseFormat;      // empty: any text

  void members(auto&& json) {
    json("model", model);
    json("stream", stream);
    json("messages", messages);
    json("tools", tools, json::OmitEmpty);
    json("response_format", responseFormat, json::OmitEmpty);
  }
};

struct Completion {
  std::string text;
  std::vector<ToolCall> toolCalls;  // what it wants to use before it goes on

  ChatMessage message() const { return {.role = "assistant", .content = text, .toolCalls = toolCalls}; }
};

inline constexpr const char* anyJSON = R"({"type":"json_object"})";  // as a response format

inline constexpr ErrorKind refused{"refused"};  // the server answered, but with another status than 200
inline constexpr ErrorKind questionTooLong{"question too long"};  // for the model's context
inline constexpr ErrorKind answerCutOff{"answer cut off"};        // where the model's context ended

// `say` gets the pieces of the text as they come, also when the answer breaks off later. `think` gets the paragraphs of
// what the model thinks before, for minutes where it is slow, which is no part of the answer. Only the context limits
// the time, as the model may have to answer somebody else first.
using Say = std::function<void(const std::vector<std::string>& pieces)>;
using Think = std::function<void(std::string paragraph)>;
Result<Completion> streamTurn(const Context& context, const models::Endpoint& server, const CompletionRequest& request,
                              const Say& say, const Think& think);

// The text of an answer that comes when it is whole. Never empty.
Result<std::string> completeAtOnce(const Context& context, const models::Endpoint& server, CompletionRequest request);

}  // namespace pelora::chat

#pragma once

#include <string>
#include <vector>

#include "bridge/generations.h"
#include "bridge/toolbox.h"
#include "chat/completion.h"

namespace pelora::chat {

// The tools for local models, as servers of the OpenAI protocol take them.
std::vector<json::Raw> openAIToolSchemas(const Toolbox& toolbox, const Context& context);

// What a model is asked, and how often it may use tools before it has to answer.
struct ChatTurn {
  models::Endpoint server;
  CompletionRequest request;
  std::function<Result<json::Raw>(const Context& context, std::string_view name, const json::Raw& arguments)> useTool;
  int turnLimit = 5;
};

// These let the model answer, and run the tools that it asks for in between. Both fail with `refused` when its server
// turns down the first question.

// The text and what the tools have to show go to `generation` as they come. What the client has got stays when the
// server fails later; the error tells that there is more to it.
Result<> runToolLoop(const Context& context, ChatTurn turn, Generation& generation);

// The text of the last answer.
Result<std::string> runChatBuffered(const Context& context, ChatTurn turn);

}  // namespace pelora::chat

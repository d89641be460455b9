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

// What the model has said last, without the texts between its tools.
struct LastAnswer {
  std::string text;
  std::optional<Error> failure;  // why there is no text; clients of the stream see only that there is none
};

// Lets the model answer, and runs the tools that it asks for in between. The text and the events of tools go to
// `generation` as they come. Fails with `refused` when the model's server refuses the first question. When it fails
// later, the client keeps what it has got, and the error says that there was to be more.
Result<LastAnswer> runToolLoop(const Context& context, ChatTurn turn, Generation& generation);

}  // namespace pelora::chat

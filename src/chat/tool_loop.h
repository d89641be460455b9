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
  std::optional<Error> failure;  // that has ended it, unless the loop fails for it: whoever follows isn't told
};

// Lets the model answer, and runs the tools that it asks for in between. The text and what the tools have to show go to
// `generation` as they come. Fails with `refused` when the model's server turns down the first question. What the
// client has got stays when the server fails later; the error tells that there is more to it.
Result<LastAnswer> runToolLoop(const Context& context, ChatTurn turn, Generation& generation);

}  // namespace pelora::chat

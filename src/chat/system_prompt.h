#pragma once

#include "bridge/bridge.h"
#include "chat/chat_message.h"
#include "chat/wiki_grounding.h"

namespace pelora::chat {

// The system prompt: the one that the service has for this user, else the built-in one.
std::string resolveLocalChatBase(Bridge& bridge, const Context& context);

struct PromptOptions {
  bool useTools = false;
  bool disableGrounding = false;
  int contextSize = 0;  // as of buildGroundingFloor()
};

struct AssembledMessages {
  Messages messages;
  std::vector<GroundSource> sources;
};

// The client's messages for a model. The first one is the system message: the system prompt, how to use tools, what the
// wiki has on the question, and all that the client's own system messages say.
AssembledMessages assembleMessages(wiki::Wiki& wiki, const Context& context, const Messages& messages,
                                   const PromptOptions& options);

}  // namespace pelora::chat

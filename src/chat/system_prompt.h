#pragma once

#include "bridge/bridge.h"
#include "chat/chat_message.h"
#include "chat/wiki_grounding.h"

namespace pelora::chat {

// Who the assistant is, as the service has it for this user, else as built in.
std::string resolveLocalChatBase(Bridge& bridge, const Context& context);

// The text of the user's last message; empty when there is none, or it isn't just text.
std::string lastUserPlainText(const Messages& messages);

struct PromptOptions {
  bool useTools = false;
  bool disableGrounding = false;  // beside the switch of the configuration
  int contextSize = 0;            // of the model, in tokens; 0 where it isn't known
};

struct AssembledMessages {
  Messages messages;
  std::vector<GroundSource> sources;
};

// The client's messages as a model gets them: the first tells who it is, how it uses tools, what the wiki has, and
// all that the client's own system messages say.
AssembledMessages assembleMessages(wiki::Wiki& wiki, const Context& context, const Messages& messages,
                                   const PromptOptions& options);

}  // namespace pelora::chat

#pragma once

#include "bridge/bridge.h"
#include "chat/chat_message.h"
#include "chat/skills.h"
#include "chat/wiki_grounding.h"

namespace pelora::chat {

// The system prompt: the one that the service has for this user, else the built-in one.
std::string resolveLocalChatBase(Bridge& bridge, const Context& context);

// That, and the organisation's skills that are always on.
std::string localInstructions(Skills& skills, const Context& context);

struct PromptOptions {
  bool useTools = false;
  bool disableGrounding = false;
  int contextSize = 0;  // as of buildGroundingFloor()
};

struct AssembledMessages {
  Messages messages;
  std::vector<GroundSource> sources;
};

// The client's messages for a model. The first one is the system message: the instructions, how to use tools, and all
// that the client's own system messages say. What the wiki has on the user's last message stands in that.
AssembledMessages assembleMessages(wiki::Wiki& wiki, Skills& skills, const Context& context, const Messages& messages,
                                   const PromptOptions& options);

}  // namespace pelora::chat

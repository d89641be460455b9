#pragma once

#include "agents/chat/chat_turn.h"
#include "bridge/room.h"

namespace pelora::agents {

// Chats with the user's own Claude and Codex. Each message starts the agent's program once, which goes on when the
// client leaves; a newer message of the same conversation ends it. The answers are stored in the service's
// conversations.
class Chat {
 public:
  Chat(Bridge& bridge, Launcher& launcher, Broker& broker, ModelGateway& gateway, wiki::Wiki& wiki,
       chat::Skills& skills, chat::Answers& answers, chat::BuilderTools& builder, WatchTimes times = {})
      : ground_{bridge, launcher, broker, gateway, wiki, skills, answers, builder, times} {}

  Room room();

 private:
  void handleCodeAgentChat(http::Request& request, http::ResponseWriter& reply);

  ChatGround ground_;
};

}  // namespace pelora::agents

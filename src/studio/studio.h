#pragma once

#include "agents/access/broker.h"
#include "agents/turns/adapter_turn.h"
#include "chat/answers.h"
#include "chat/skills.h"
#include "runtime/protocol/adapter.h"
#include "runtime/store.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

// The service's video studio on this machine: project folders, media, tools, and the chats in which the user's agent
// edits. Any thread may call.
class Studio {
 public:
  Studio(Bridge& bridge, runtime::Store& store, runtime::Adapters& providers, agents::Broker& broker,
         agents::AdapterTurn& adapterTurn, chat::Answers& answers, chat::Skills& skills);

  Room room();

 private:
  void handleVideoStudioWorkspace(http::Request& request, http::ResponseWriter& reply);
  void createWorkspace(const http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  runtime::Store& store_;
  runtime::Adapters& providers_;
  agents::Broker& broker_;
  agents::AdapterTurn& adapterTurn_;
  chat::Answers& answers_;
  chat::Skills& skills_;
  VideoWorkspaces workspaces_;
};

}  // namespace pelora::studio

#pragma once

#include "bridge/room.h"
#include "studio/video_turn.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

// The service's video studio on this machine: project folders, media, tools, and the chats in which the user's agent
// edits. Any thread may call.
class Studio {
 public:
  Studio(Bridge& bridge, runtime::Store& store, runtime::Adapters& providers, agents::Broker& broker,
         agents::AdapterDriver& adapterDriver, chat::Answers& answers, chat::Skills& skills,
         agents::WatchTimes times = {})
      : ground_{bridge, store, providers, broker, adapterDriver, answers, skills, times} {}

  // `awaitSearchPath` as for addToolchainRoutes().
  Room room(const std::function<void(const Context& context)>& awaitSearchPath = {});

 private:
  VideoChatGround ground_;
};

}  // namespace pelora::studio

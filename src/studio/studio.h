#pragma once

#include "agents/access/broker.h"
#include "agents/chat/turn_watch.h"
#include "agents/turns/adapter_driver.h"
#include "base/keyed_locks.h"
#include "bridge/room.h"
#include "chat/answers.h"
#include "chat/skills.h"
#include "runtime/store.h"

namespace pelora::studio {

// The service's video studio on this machine: project folders, media, tools, and the chats in which the user's agent
// edits. Any thread may call.
struct Studio {
  // `awaitSearchPath` as for addToolchainRoutes().
  Room room(const std::function<void(const Context& context)>& awaitSearchPath = {});

  Bridge& bridge;
  runtime::Store& store;
  runtime::Adapters& providers;
  agents::Broker& broker;
  agents::AdapterDriver& adapterDriver;
  chat::Answers& answers;
  chat::Skills& skills;
  const agents::WatchTimes times = {};

  // A message takes back the answer to the last one, which may still be at work.
  KeyedLocks<std::pair<Account, std::uint64_t>> conversations = {};
};

}  // namespace pelora::studio

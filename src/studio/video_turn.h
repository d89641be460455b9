#pragma once

#include "agents/access/broker.h"
#include "agents/chat/turn_watch.h"
#include "agents/turns/adapter_driver.h"
#include "base/keyed_locks.h"
#include "bridge/cloud.h"
#include "chat/answers.h"
#include "chat/skills.h"
#include "runtime/store.h"

namespace pelora::studio {

// What all chats about videos stand on.
struct VideoChatGround {
  Bridge& bridge;
  runtime::Store& store;
  runtime::Adapters& providers;
  agents::Broker& broker;
  agents::AdapterDriver& adapterDriver;
  chat::Answers& answers;
  chat::Skills& skills;
  const agents::WatchTimes times;

  // A message takes back the answer to the last one, which may still be at work.
  KeyedLocks<std::pair<Account, std::uint64_t>> conversations = {};
};

// One turn of such a chat, and what the user wants of the agent.
struct VideoTurn {
  VideoChatGround& ground;
  const Context context;                         // ends when the turn is stopped
  const std::shared_ptr<Generation> generation;  // to which those attach who watch it
  fs::path workspace;
  std::uint64_t projectID = 0, conversationID = 0;
  std::string cli, model, reasoningEffort, input;
  CloudSession session;  // whose video it is, and under whose sign-in
};

// From the files that the agent shall know to the stored answer.
void runVideoTurn(const VideoTurn& turn);

}  // namespace pelora::studio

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

// What the user wants of the agent.
struct VideoAgentTurn {
  fs::path workspace;
  std::uint64_t projectID = 0, conversationID = 0;
  std::string cli, model, reasoningEffort, input;
  CloudSession session;  // whose video it is, and under whose sign-in
};

// One turn of such a chat, from the files that its agent shall know to the stored answer.
class VideoTurn {
 public:
  // `context` ends when the turn is stopped. Those who watch it attach to the generation.
  VideoTurn(VideoChatGround& ground, const Context& context, std::shared_ptr<Generation> generation,
            VideoAgentTurn order)
      : ground_(ground), context_(context), generation_(std::move(generation)), order_(std::move(order)) {}

  void run();  // returns when all is done

 private:
  Result<> work(agents::TurnWatch& watch) const;
  bool showFailure(const Result<>& done, bool stalled) const;
  Result<> refreshKnowledge() const;
  Result<> askAgent(agents::TurnWatch& watch, const std::string& instructions) const;
  Result<runtime::Admission> admit(const runtime::ProviderInstance& instance) const;

  VideoChatGround& ground_;
  const Context context_;
  const std::shared_ptr<Generation> generation_;
  const VideoAgentTurn order_;
};

}  // namespace pelora::studio

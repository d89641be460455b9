#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "agents/turns/chat_request.h"
#include "bridge/account.h"

namespace pelora::agents {

// By which sessions agents' programs can go on with conversations that they know. Any thread may call.
class AgentSessions {
 public:
  using Key = std::pair<Account, std::string>;

  struct Session {
    std::string id;         // as the program knows it
    std::string lastHeard;  // what the user said last in it
  };

  // None when the user has said something since that it hasn't heard: to another agent, or in a turn that was broken
  // off.
  std::optional<std::string> find(const Key& key, const std::vector<AgentChatMessage>& messages);

  void keep(const Key& key, Session session);
  void drop(const Key& key, const std::string& id);  // a newer one stays

 private:
  std::mutex mutex_;
  std::map<Key, Session> sessions_;
};

}  // namespace pelora::agents

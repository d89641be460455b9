#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "bridge/account.h"

namespace pelora::agents {

// What an agent's program remembers of a chat.
struct ChatSession {
  std::string id;            // as the program knows it
  std::string skills = {};   // which it was told; see Launcher::skillsFor()
  std::string heard = {};    // a hash of who has answered, and of what the user has said
  std::string context = {};  // a hash of what the page told beside that, the last time
};

// The session of each chat's latest turn. There is none while a turn is underway, nor after one that has failed or was
// broken off: then the next is told everything again. Any thread may call.
class ChatSessions {
 public:
  using Key = std::pair<Account, std::string>;  // with the conversation

  std::optional<ChatSession> take(const Key& key) {
    std::lock_guard lock(mutex_);
    auto taken = sessions_.extract(key);
    return taken ? std::optional(std::move(taken.mapped())) : std::nullopt;
  }

  void keep(const Key& key, ChatSession session) {
    std::lock_guard lock(mutex_);
    sessions_.insert_or_assign(key, std::move(session));
  }

 private:
  std::mutex mutex_;
  std::map<Key, ChatSession> sessions_;
};

}  // namespace pelora::agents

#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "base/files.h"
#include "base/queue.h"
#include "base/times.h"
#include "bridge/account.h"

namespace pelora::agents {

// The sessions of agents' programs, by which these can go on with a conversation. Any thread may call.
class AgentSessions {
 public:
  using Key = std::pair<Account, std::string>;

  struct Session {
    std::string id;           // as the program knows it
    std::string skills = {};  // which the program was told in it; see Launcher::skillsFor()
    Time usedAt = {};         // set by record()
  };

  // Loads them from the file, and keeps it up to date for the next process. Programs forget their sessions after some
  // weeks; so does this.
  explicit AgentSessions(fs::path file);

  std::optional<Session> find(const Key& key);

  // Keeps the session for the next turn, or drops it when it can't go on.
  void record(const Key& key, Session session, bool goesOn);

 private:
  void save();

  const fs::path file_;
  TaskLock saving_;
  std::mutex mutex_;
  std::map<Key, Session> sessions_;
};

}  // namespace pelora::agents

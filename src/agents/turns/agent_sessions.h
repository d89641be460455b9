#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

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
    std::string id;              // as the program knows it
    std::string lastHeard = {};  // the user's last message in it
    std::string skills = {};     // which the program was told in it; see Launcher::skillsFor()
    Time usedAt = {};            // set by record()
  };

  AgentSessions() = default;

  // Loads them from the file, and keeps it up to date for the next process, without the messages. Programs forget their
  // sessions after some weeks; so does this.
  explicit AgentSessions(fs::path file);

  // None when the session lacks a message of the user's, which went to another agent or a turn that was broken off, or
  // when all that it knows was taken back. `said` has all messages; if it is empty, that isn't checked.
  std::optional<Session> find(const Key& key, const std::vector<std::string_view>& said);

  // To be called after a turn, unless it was broken off. After a failure without any text the session is dropped: the
  // program may have forgotten it.
  void record(const Key& key, Session session, bool succeeded, bool spoke);

 private:
  void save();

  const fs::path file_;
  TaskLock saving_;
  std::mutex mutex_;
  std::map<Key, Session> sessions_;
};

}  // namespace pelora::agents

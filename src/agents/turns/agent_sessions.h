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
    std::string id;         // as the program knows it
    std::string lastHeard;  // what the user said last in it
    Time usedAt = {};       // set by record()
  };

  AgentSessions() = default;

  // Those in the file, which keeps them for the next process, but for what was said. Programs forget theirs after some
  // weeks; so does this.
  explicit AgentSessions(fs::path file);

  // None when the user has said something since that it hasn't heard, to another agent or in a turn that was broken
  // off, or has taken back all that it has heard. `said` is all of it; without any there is nothing to compare.
  std::optional<std::string> find(const Key& key, const std::vector<std::string_view>& said);

  // After a turn that nobody broke off. Next time the agent goes on with the session if the turn succeeded. One in
  // which it said nothing may have failed because the program has forgotten the session.
  void record(const Key& key, Session session, bool succeeded, bool spoke);

 private:
  void save();

  const fs::path file_;
  Turns saving_;
  std::mutex mutex_;
  std::map<Key, Session> sessions_;
};

}  // namespace pelora::agents

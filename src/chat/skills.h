#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/queue.h"
#include "bridge/cloud.h"
#include "bridge/room.h"

namespace pelora::chat {

// Instructions for agents that the organisation maintains.
struct Skill {
  std::uint64_t id = 0;
  std::string key;                // by which agents ask for it
  std::string name, description;  // may be empty
  std::string category, body;
  std::string activation;
  std::int64_t version = 0;
  std::string contentHash;
  std::string entry;  // of the service's list, as it was when this was fetched

  bool alwaysOn() const { return activation == "always_on"; }  // for every conversation; others are loaded on demand
  const std::string& displayName() const { return name.empty() ? key : name; }
  bool operator==(const Skill&) const = default;

  void members(auto&& json) {
    json("id", id);
    json("key", key);
    json("name", name);
    json("description", description);
    json("category", category);
    json("body", body);
    json("activation", activation);
    json("version", version);
    json("contentHash", contentHash);
    json("entry", entry);
  }
};
using SkillsByKey = std::map<std::string, std::shared_ptr<const Skill>, std::less<>>;

// The skills that the service gives the signed-in user, and the loop that keeps them up with it. Those of
// one account are never seen by another. Any thread may call.
class Skills {
 public:
  // `betweenTries`: how often the service is asked while its event stream can't be held, or skills are missing.
  explicit Skills(Bridge& bridge, Duration betweenTries = 60s)
      : bridge_(bridge), betweenTries_(betweenTries), known_{.account = accountOf(*bridge.config())} {}

  Room room();
  void keepUp(const Context& context);  // the loop; its first round begins at once

  // For the tool servers of agents, which may be many: takes the skills that the daemon has, if one runs.
  void takeFromDaemon(const Context& context);

  SkillsByKey all();

  // The same, but waits a little while the first ones are on their way: agents ask as soon as they have started
  // this process, and only once.
  SkillsByKey awaitAll(const Context& context);

  bool areComplete();  // false while some that the service has are missing

  // Waits only for those that are always on, which come first.
  SkillsByKey awaitAlwaysOn(const Context& context);

  // Calls this when the skills are others than awaitAll() may have given. Set it before the loop starts.
  void whenChanged(std::function<void()> call) { whenChanged_ = std::move(call); }

  // Fetches the service's skills. One that can't be fetched stays as it was; if it has changed, it is missing until the
  // next time. `evenIfSame`: also when the service's list is the one of the last time.
  Result<> refresh(const Context& context, bool evenIfSame = true);

  // After a sign-in: the loop begins anew at once, for the new user.
  void restart();

  Bridge& bridge() { return bridge_; }

 private:
  struct Known {
    Account account;
    SkillsByKey skills = {};
    std::string list = {};  // the service's, of which these are all; empty while some are missing
    Event arrived = Event::atLatestWith(Context().within(3s));  // the first ones are here, or won't come soon
    Event alwaysOnArrived = Event::atLatestWith(arrived);       // the same for those that are always on
  };
  Known known();  // of the user who is signed in now
  bool forgetOthers(const std::unique_lock<std::mutex>& lock);
  void takeOver(const Account& account, SkillsByKey skills, std::string list);
  void giveAll(http::Request& request, http::ResponseWriter& reply);

  // True: a skill has changed. False: one may have.
  using News = Queue<bool>;
  void followNews(const Context& context, News& news);
  void followEvents(const Context& context, const CloudSession& session, News& news);

  Bridge& bridge_;
  const Duration betweenTries_;
  std::function<void()> whenChanged_ = [] {};
  TaskLock refreshing_;
  std::mutex mutex_;
  Known known_;
  Context round_;  // the loop's work for one sign-in
};

}  // namespace pelora::chat

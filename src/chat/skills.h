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
  std::string entry;  // of the service's list, by which it was fetched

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
  // While the service's stream of events can't stand, or skills are missing, it is asked again every so often.
  explicit Skills(Bridge& bridge, Duration betweenTries = 60s)
      : bridge_(bridge), betweenTries_(betweenTries), known_{.account = accountOf(*bridge.config())} {}

  Room room();
  void keepUp(const Context& context);  // the loop; its first round begins at once

  // For an agent's tool server, of which there may be many: begins with what the daemon has, if one runs.
  void takeFromDaemon(const Context& context);

  SkillsByKey all();

  // The same, but waits a little while the first ones are on their way: agents ask as soon as they have started
  // this process, and only once.
  SkillsByKey awaitAll(const Context& context);

  bool areComplete();  // false while some that the service has are missing

  // Waits only for those that are always on, which come first.
  SkillsByKey awaitAlwaysOn(const Context& context);

  // `tell` runs when others have come than those that awaitAll() may have given. Set it before the loop starts.
  void whenChanged(std::function<void()> tell) { tellChange_ = std::move(tell); }

  // Takes over what the service has now. A skill whose text can't be had stays as it was, or is missing until the next
  // time if it has changed.
  Result<> refresh(const Context& context) { return refresh(context, true); }

  // After a sign-in: the loop goes on at once, as whoever that is.
  void restart();

  Bridge& bridge() { return bridge_; }

 private:
  struct Known {
    Account account;
    SkillsByKey skills = {};
    std::string list = {};                        // of the service, from which these were made; empty when some weren't
    Context arriving = Context().within(3s);      // ends when the first ones are here, or won't come soon
    Context alwaysOnArriving = arriving.child();  // the same for those that are always on
  };
  Known known();  // of whoever is signed in now
  bool forgetOthers(const std::unique_lock<std::mutex>& lock);
  Result<> refresh(const Context& context, bool evenIfSame);
  void takeOver(const Account& account, SkillsByKey skills, std::string list);
  void refreshFor(std::string_view why, const Context& context, bool evenIfSame);
  void giveAll(http::Request& request, http::ResponseWriter& reply);

  // Whether something has changed, or only may have.
  using News = Queue<bool>;
  void followNews(const Context& context, News& news);
  void followEvents(const Context& context, const CloudSession& session, News& news);

  Bridge& bridge_;
  const Duration betweenTries_;
  std::function<void()> tellChange_ = [] {};
  Turns refreshing_;
  std::mutex mutex_;
  Known known_;
  Context round_;  // the loop's work for one sign-in
};

}  // namespace pelora::chat

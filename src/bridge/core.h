#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "base/queue.h"
#include "bridge/bridge.h"
#include "bridge/cloud.h"
#include "bridge/room.h"

namespace pelora {

// The room of the bridge itself: what it is and can do, its public key, signing in, its end.
class Core {
 public:
  // What the other rooms have to do when something changes here. Somebody signs in at POST /auth or by way of
  // config.json.
  struct Followers {
    // At each sign-in, before anybody is answered under it: what is quick, such as letting go of what belonged to
    // the account before.
    std::vector<std::function<void(bool newAccount)>> atOnce = {};

    // In the background after each sign-in, side by side. A newer one ends them first. `newScope`: another
    // user, tenant or service than the last time that all of them came to their end.
    std::vector<std::function<void(const Context& context, bool newScope)>> signIn = {};

    // Before the answer to whoever chose the environment.
    std::function<void(const DevEnvironment& environment)> devEnvironment = {};
  };
  Core(Bridge& bridge, Followers followers);

  Room room();

 private:
  void handleAuth(http::Request& request, http::ResponseWriter& reply);
  void handleDevEnvironment(http::Request& request, http::ResponseWriter& reply);
  void look();
  void followSignIn(bool evenIfSame);
  bool isFollowed(const CloudSession& session, bool evenIfSame) const;
  void runFollowers(const Context& context);

  Bridge& bridge_;
  const Followers followers_;

  Turns signIns_;  // taken by whoever changes what follows
  mutable std::mutex mutex_;
  CloudSession session_;                          // that was followed last
  Context following_;                             // that of the last sign-in's followers; ended with them
  Queue<std::optional<Account>> followedFor_{1};  // whom they were last done for; taken out while they run
};

}  // namespace pelora

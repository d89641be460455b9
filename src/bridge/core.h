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

    // Before the request that chose the environment is answered.
    std::function<void(const DevEnvironment& environment)> devEnvironment = {};
  };
  Core(Bridge& bridge, Followers followers);

  Room room();

 private:
  void handleAuth(http::Request& request, http::ResponseWriter& reply);
  void handleDevEnvironment(http::Request& request, http::ResponseWriter& reply);
  void readConfiguration();
  void followSignIn(bool evenIfSame);
  bool isFollowed(const CloudSession& session, bool evenIfSame) const;
  void runFollowers(const Context& context);

  Bridge& bridge_;
  const Followers followers_;

  Turns signIns_;  // one sign-in after the other
  mutable std::mutex mutex_;
  CloudSession session_;  // the last sign-in that the followers were called for
  Context following_;     // ends with their work in the background

  Turns runs_;                      // one sign-in's work in the background after the other's
  std::optional<Account> doneFor_;  // the account for which all of it was last done; for whoever has the turn
};

}  // namespace pelora

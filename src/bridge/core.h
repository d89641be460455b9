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
  struct Callbacks {
    // At each sign-in, before a request is answered under it: what is quick, such as dropping what belonged to the
    // account before.
    std::vector<std::function<void(bool newAccount)>> atSignIn = {};

    // In the background after each sign-in, side by side. A newer one ends them first. `newScope`: another
    // user, tenant or service than the last time that all of them came to their end.
    std::vector<std::function<void(const Context& context, bool newScope)>> afterSignIn = {};

    // Before the request that chose the environment is answered.
    std::function<void(const DevEnvironment& environment)> devEnvironment = {};
  };
  Core(Bridge& bridge, Callbacks callbacks);

  Room room();

 private:
  void handleAuth(http::Request& request, http::ResponseWriter& reply);
  void tellDevEnvironment(http::Request& request, http::ResponseWriter& reply);
  void handleDevEnvironment(http::Request& request, http::ResponseWriter& reply);
  void registerDeviceKey(const Context& context);
  void readConfiguration();
  void handleSignIn(bool evenIfSame);
  bool isHandled(const CloudSession& session, bool evenIfSame) const;
  void runAfterSignIn(const Context& context);

  Bridge& bridge_;
  const Callbacks callbacks_;

  TaskLock signIns_;  // one sign-in after the other
  mutable std::mutex mutex_;
  CloudSession session_;  // the last sign-in that was handled
  Context background_;    // ends with its work in the background

  TaskLock backgrounds_;            // one sign-in's work in the background after the other's
  std::optional<Account> doneFor_;  // the account for which all of it was last done; for whoever has the turn
};

}  // namespace pelora

#pragma once

#include <functional>

#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora {

// The room of the bridge itself: what it is and can do, its public key, signing in, its end.
class Core {
 public:
  // What the other rooms have to do when something changes here.
  struct Followers {
    // In the background, after each sign-in. `newScope`: another user, tenant or service than before.
    std::function<void(const Context& context, bool newScope)> signIn = {};

    // Before the answer to whoever chose the environment.
    std::function<void(const DevEnvironment& environment)> devEnvironment = {};
  };
  Core(Bridge& bridge, Followers followers) : bridge_(bridge), followers_(std::move(followers)) {}

  Room room();

 private:
  void handleAuth(http::Request& request, http::ResponseWriter& reply);
  void handleDevEnvironment(http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  const Followers followers_;
};

}  // namespace pelora

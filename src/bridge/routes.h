#pragma once

#include <functional>
#include <vector>

#include "bridge/bridge.h"
#include "http/routes.h"

namespace pelora {

// The routes of the bridge itself: what it is and can do, its public key, signing in, its end.
void registerRoutes(http::RouteTable& routes, Bridge& bridge);

// What other rooms do when something changes here. They add theirs before the first request; all run
// in that order.
struct Followers {
  // In the background, after each sign-in. `newScope`: another user, tenant or service than before.
  std::vector<std::function<void(const Context& context, bool newScope)>> signIn;

  // Before the answer to whoever chose the environment.
  std::vector<std::function<void(const DevEnvironment& environment)>> devEnvironment;
};
Followers& followers(Bridge& bridge);

void handleAuth(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);
void handleDevEnvironment(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);

}  // namespace pelora

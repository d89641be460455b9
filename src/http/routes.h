#pragma once

#include <map>
#include <string>
#include <string_view>

#include "http/message.h"

namespace pelora::http {

// Who looks at the Origin header of a route: the guard for all routes alike, or the route's own
// handler, which refuses in a form and order of its own.
enum class OriginCheck { byGuard, byHandler };

// Which handler answers which path. A path that ends in "/" stands for all below it; the longest
// match wins. Filled at start-up, read-only afterwards.
class RouteTable {
 public:
  void add(std::string path, Handler handler, OriginCheck check = OriginCheck::byGuard);

  struct Route {
    Handler handler;
    OriginCheck check = OriginCheck::byGuard;
  };
  const Route* find(std::string_view path) const;

 private:
  std::map<std::string, Route, std::less<>> routes_;
};

// `handler` for one method; any other is answered with 405 and, for "GET", "GET only".
Handler only(std::string_view method, Handler handler);

// The one handler that a server gets: the guard, then the route's own handler, or 404. The table must
// outlive it.
Handler guarded(const RouteTable& routes);

}  // namespace pelora::http

#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "http/message.h"

namespace pelora::http {

// Who looks at the Origin header of a route: the guard for all routes alike, or the route's own
// handler, which refuses in a form and order of its own.
enum class OriginCheck { byGuard, byHandler };

// Which handler answers which path. A path may have places, "/run/{id}/log"; one that ends in "/" stands
// for all below it.
struct Route {
  std::string path;
  Handler handler;
  OriginCheck check = OriginCheck::byGuard;
};

// The routes of a server. A fixed path wins over one with places, and that over the longest one that
// ends in "/". Filled at start-up, read-only afterwards.
class RouteTable {
 public:
  // Fails when another route answers the same path, whatever its places are called.
  Result<> add(Route route);

  // The route for a path, with what stands in its places. Null when there is none.
  struct Match {
    const Route* route = nullptr;
    std::vector<std::pair<std::string, std::string>> places = {};
  };
  Match find(std::string_view path) const;

 private:
  std::map<std::string, Route, std::less<>> fixed_;
  std::vector<Route> patterns_;
};

// `handler` for one method; any other is answered with 405 and, for "GET", "GET only".
Handler only(std::string_view method, Handler handler);

// `handler` for pages whose origin passes one of the checks in `http/origins.h`; others are answered with
// 403 "origin not allowed", as plain text or as an error reply. A route that refuses in JSON must be added
// with OriginCheck::byHandler, or the guard is first.
enum class RefusalForm { text, json };
Handler from(bool (*allowed)(std::string_view origin), RefusalForm form, Handler handler);

// `handler` for a request that `end` ends too. The bridge's end leaves running requests some time; one that only
// listens, or goes on for hours, need not be waited for: until(bridge.shutdownRequested(), handler).
Handler until(const Context& end, Handler handler);

// A function of (request, reply, object), or a member function of the object, as a handler. The object
// must outlive it.
template <class Handle, class Object>
Handler with(Handle handle, Object& object) {
  return [handle, &object](Request& request, ResponseWriter& reply) {
    if constexpr (std::is_member_function_pointer_v<Handle>) {
      (object.*handle)(request, reply);
    } else {
      handle(request, reply, object);
    }
  };
}

// The one handler that a server gets: the guard, then the route's own handler, or 404. The table must
// outlive it. A hosted machine is called by a name of its own, and no browser runs there.
Handler guarded(const RouteTable& routes, bool isHosted = false);

}  // namespace pelora::http

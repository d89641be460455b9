#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "http/message.h"
#include "http/origins.h"
#include "http/replies.h"

namespace pelora::http {

// Whose pages may ask. Others are answered with 403 "origin not allowed", as plain text or as an error reply.
struct Askers {
  bool (*areAllowed)(std::string_view origin) = terminalOriginAllowed;
  void (*refuse)(ResponseWriter& reply, int status, std::string_view why) = writeText;
};

inline constexpr std::string_view anyMethod;  // the handler looks at it

// Which handler answers which path. A path may have places, "/run/{id}/log"; one that ends in "/" stands
// for all below it.
struct Route {
  std::string method;  // for "PUT", "POST" does as well
  std::string path;
  Handler handler;
  Askers askers = {};
};

// The routes of a server. A fixed path wins over one with places, and that over the longest one that
// ends in "/". Filled at start-up, read-only afterwards.
class RouteTable {
 public:
  // Fails when another route answers the same, whatever the places of its path are called.
  Result<> add(Route route);

  // The route for a path, with what stands in its places. Null when there is none.
  struct Match {
    const Route* route = nullptr;
    std::vector<std::pair<std::string, std::string>> places = {};
    std::string methods = {};  // those of the path, "GET or PUT", if the route is for another one than asked for
  };
  Match find(std::string_view method, std::string_view path) const;

 private:
  using Routes = std::map<std::string, std::vector<Route>, std::less<>>;  // by their paths
  static Match choose(const std::vector<Route>& routes, std::string_view method);

  Routes fixed_, patterns_;
};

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

// The one handler that a server gets: the guard, then the route's own handler, 404, or 405 "GET only". The table must
// outlive it. A hosted machine is called by a name of its own, and no browser runs there.
Handler guarded(const RouteTable& routes, bool isHosted = false);

}  // namespace pelora::http

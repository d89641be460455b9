#include "http/routes.h"

#include "base/text.h"

namespace pelora::http {

namespace {

using Parts = std::vector<std::string_view>;

Parts partsOf(std::string_view path) { return text::split(path, "/"); }

bool isPlace(std::string_view part) { return part.starts_with('{') && part.ends_with('}'); }

// Whether there is a path that fits both patterns.
bool overlap(const Parts& a, const Parts& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](auto x, auto y) { return x == y || isPlace(x) || isPlace(y); });
}

bool fits(const Parts& pattern, const Parts& path) {
  return std::equal(pattern.begin(), pattern.end(), path.begin(), path.end(),
                    [](auto part, auto value) { return isPlace(part) ? !value.empty() : part == value; });
}

void allowPage(ResponseWriter& reply, std::string_view origin) {
  auto& headers = reply.headers();
  headers.set("Access-Control-Allow-Origin", origin.empty() ? "*" : std::string(origin));
  headers.set("Access-Control-Allow-Methods", "GET, POST, PUT, DELETE, OPTIONS");
  headers.set("Access-Control-Allow-Headers", "Content-Type, Authorization, X-Pelora-Conversation-Id");
  headers.set(
      "Access-Control-Expose-Headers",
      "X-Pelora-Bridge-Owns-Persistence, X-Pelora-Conversation-Id, Content-Range, Accept-Ranges, Content-Length");
  headers.set("Access-Control-Max-Age", "300");
  headers.set("Vary", "Origin");
}

}  // namespace

Result<> RouteTable::add(Route route) {
  const bool isPattern = route.path.find('{') != route.path.npos;
  for (const auto& [path, routes] : patterns_) {
    if (isPattern && path != route.path && overlap(partsOf(path), partsOf(route.path))) {
      return fail("two routes for {}: the other is {}", route.path, path);
    }
  }
  auto& others = (isPattern ? patterns_ : fixed_)[route.path];
  for (const auto& other : others) {
    if (other.method == route.method || other.method == anyMethod || route.method == anyMethod) {
      return fail("two routes for {}", route.path);
    }
  }
  others.push_back(std::move(route));
  return {};
}

RouteTable::Match RouteTable::choose(const std::vector<Route>& routes, std::string_view method) {
  for (auto wanted : {method, method == "POST" ? "PUT" : method}) {
    for (const auto& route : routes) {
      if (route.method == wanted || route.method == anyMethod) return {&route};
    }
  }
  Match other{&routes.front()};
  for (const auto& route : routes) other.methods += (other.methods.empty() ? "" : " or ") + route.method;
  return other;
}

RouteTable::Match RouteTable::find(std::string_view method, std::string_view path) const {
  if (auto exact = fixed_.find(path); exact != fixed_.end()) return choose(exact->second, method);
  auto values = partsOf(path);
  for (const auto& [pattern, routes] : patterns_) {
    auto parts = partsOf(pattern);
    if (!fits(parts, values)) continue;
    auto match = choose(routes, method);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (isPlace(parts[i])) match.places.emplace_back(parts[i].substr(1, parts[i].size() - 2), values[i]);
    }
    return match;
  }
  for (auto end = path.rfind('/'); end != path.npos; end = end == 0 ? path.npos : path.rfind('/', end - 1)) {
    if (auto above = fixed_.find(path.substr(0, end + 1)); above != fixed_.end()) return choose(above->second, method);
  }
  return {};
}

Handler until(const Context& end, Handler handler) {
  return [end, handler = std::move(handler)](Request& request, ResponseWriter& reply) {
    request.context = request.context.endingWith(end);
    handler(request, reply);
  };
}

Handler guarded(const RouteTable& routes, bool isHosted) {
  return [&routes, isHosted](Request& request, ResponseWriter& reply) {
    auto origin = text::trim(request.headers.get("Origin"));
    bool internal = request.path.starts_with("/internal/");
    // An answer is for who asked: a browser would show a kept one to another page.
    reply.headers().set("Cache-Control", "no-store");
    if (internal && !origin.empty()) return writeText(reply, 403, "forbidden");

    // A page may point its own host name at this machine and so pass for a local program. Containers
    // reach the model gateway under another name; it asks for a credential.
    bool mayHaveName = isHosted || request.path.starts_with("/internal/model-gateway/");
    if (!mayHaveName && !isLoopbackHost(request.headers.get("Host"))) return writeText(reply, 403, "host not allowed");

    auto [route, places, methods] = routes.find(request.method, request.path);
    bool isAsking = request.method == "OPTIONS";
    auto askers = route && !isAsking ? route->askers : Askers();
    if (terminalOriginAllowed(origin)) allowPage(reply, origin);
    if (!askers.areAllowed(origin)) return askers.refuse(reply, 403, "origin not allowed");
    if (isAsking) return reply.start(204);
    if (!route) return writeText(reply, 404, "404 page not found");
    if (!methods.empty()) return writeError(reply, 405, methods + " only");
    request.places = std::move(places);
    route->handler(request, reply);
  };
}

}  // namespace pelora::http

#include "http/routes.h"

#include "base/text.h"
#include "http/origins.h"
#include "http/replies.h"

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
  headers.set("Access-Control-Expose-Headers",
              "X-Pelora-Bridge-Owns-Persistence, Content-Range, Accept-Ranges, Content-Length");
  headers.set("Access-Control-Max-Age", "300");
  headers.set("Vary", "Origin");
}

}  // namespace

Result<> RouteTable::add(Route route) {
  if (route.path.find('{') == route.path.npos) {
    auto path = route.path;
    if (!fixed_.emplace(path, std::move(route)).second) return fail("two routes for {}", path);
    return {};
  }
  for (const auto& other : patterns_) {
    if (overlap(partsOf(other.path), partsOf(route.path))) {
      return fail("two routes for {}: the other is {}", route.path, other.path);
    }
  }
  patterns_.push_back(std::move(route));
  return {};
}

RouteTable::Match RouteTable::find(std::string_view path) const {
  if (auto exact = fixed_.find(path); exact != fixed_.end()) return {&exact->second};
  auto values = partsOf(path);
  for (const auto& route : patterns_) {
    auto parts = partsOf(route.path);
    if (!fits(parts, values)) continue;
    Match match{&route};
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (isPlace(parts[i])) match.places.emplace_back(parts[i].substr(1, parts[i].size() - 2), values[i]);
    }
    return match;
  }
  for (auto end = path.rfind('/'); end != path.npos; end = end == 0 ? path.npos : path.rfind('/', end - 1)) {
    if (auto above = fixed_.find(path.substr(0, end + 1)); above != fixed_.end()) return {&above->second};
  }
  return {};
}

Handler only(std::string_view method, Handler handler) {
  return [method = std::string(method), handler = std::move(handler)](Request& request, ResponseWriter& reply) {
    if (request.method != method) return writeError(reply, 405, method + " only");
    handler(request, reply);
  };
}

Handler from(bool (*allowed)(std::string_view origin), RefusalForm form, Handler handler) {
  return [allowed, form, handler = std::move(handler)](Request& request, ResponseWriter& reply) {
    if (allowed(request.headers.get("Origin"))) return handler(request, reply);
    (form == RefusalForm::json ? writeError : writeText)(reply, 403, "origin not allowed");
  };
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

    auto [route, places] = routes.find(request.path);
    if (terminalOriginAllowed(origin)) {
      allowPage(reply, origin);
    } else if (request.method == "OPTIONS" || !route || route->check == OriginCheck::byGuard) {
      return writeText(reply, 403, "origin not allowed");
    }
    if (request.method == "OPTIONS") return reply.start(204);
    if (!route) return writeText(reply, 404, "404 page not found");
    request.places = std::move(places);
    route->handler(request, reply);
  };
}

}  // namespace pelora::http

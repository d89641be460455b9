#include "http/routes.h"

#include "base/text.h"
#include "http/origins.h"
#include "http/replies.h"

namespace pelora::http {

void RouteTable::add(std::string path, Handler handler, OriginCheck check) {
  routes_.insert_or_assign(std::move(path), Route{std::move(handler), check});
}

const RouteTable::Route* RouteTable::find(std::string_view path) const {
  if (auto exact = routes_.find(path); exact != routes_.end()) return &exact->second;
  for (auto end = path.rfind('/'); end != path.npos; end = end == 0 ? path.npos : path.rfind('/', end - 1)) {
    if (auto above = routes_.find(path.substr(0, end + 1)); above != routes_.end()) return &above->second;
  }
  return nullptr;
}

Handler only(std::string_view method, Handler handler) {
  return [method = std::string(method), handler = std::move(handler)](Request& request, ResponseWriter& reply) {
    if (request.method != method) return writeError(reply, 405, method + " only");
    handler(request, reply);
  };
}

namespace {

void allowPage(ResponseWriter& reply, std::string_view origin) {
  auto& headers = reply.headers();
  headers.set("Access-Control-Allow-Origin", origin.empty() ? "*" : std::string(origin));
  headers.set("Access-Control-Allow-Methods", "GET, POST, PUT, DELETE, OPTIONS");
  headers.set("Access-Control-Allow-Headers", "Content-Type, Authorization, X-Pelora-Conversation-Id");
  headers.set("Access-Control-Expose-Headers",
              "X-Pelora-Bridge-Owns-Persistence, Content-Range, Accept-Ranges, Content-Length");
  headers.set("Access-Control-Max-Age", "300");
}

}  // namespace

Handler guarded(const RouteTable& routes) {
  return [&routes](Request& request, ResponseWriter& reply) {
    auto origin = text::trim(request.headers.get("Origin"));
    bool internal = request.path.starts_with("/internal/");
    if (internal && !origin.empty()) return writeText(reply, 403, "forbidden");

    // A page may point its own host name at this machine and so pass for a local program. Containers
    // reach the model gateway under another name; it asks for a credential.
    bool gateway = request.path.starts_with("/internal/model-gateway/");
    if (!gateway && !isLoopbackHost(request.headers.get("Host"))) return writeText(reply, 403, "host not allowed");

    const auto* route = routes.find(request.path);
    if (terminalOriginAllowed(origin)) {
      allowPage(reply, origin);
    } else if (request.method == "OPTIONS" || !route || route->check == OriginCheck::byGuard) {
      return writeText(reply, 403, "origin not allowed");
    }
    if (request.method == "OPTIONS") return reply.start(204);
    if (!route) return writeText(reply, 404, "404 page not found");
    route->handler(request, reply);
  };
}

}  // namespace pelora::http

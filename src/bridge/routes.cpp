#include "bridge/routes.h"

#include "base/product_settings.h"
#include "base/version.h"
#include "http/replies.h"

namespace pelora {

namespace {

using http::Request;
using http::ResponseWriter;

struct Health {
  bool ok = true;
  void members(auto&& json) { json("ok", ok); }
};

struct Info {
  std::string_view name = product::bridgeName, version = pelora::version, runtime;
  bool signedIn = false;
  std::uint64_t tenantID = 0;

  void members(auto&& json) {
    json("name", name);
    json("version", version);
    json("runtime", runtime);
    json("signed_in", signedIn);
    json("tenant_id", tenantID, json::OmitEmpty);
  }
};

struct PublicKey {
  std::string key;
  void members(auto&& json) { json("public_key", key); }
};

void handleHealth(Request&, ResponseWriter& reply, Bridge&) { http::writeJSON(reply, 200, Health()); }

void handleInfo(Request&, ResponseWriter& reply, Bridge& bridge) {
  auto config = bridge.config();
  http::writeJSON(
      reply, 200,
      Info{.runtime = nameOf(bridge.profile()), .signedIn = config->signedIn(), .tenantID = config->tenantID});
}

void handleCapabilities(Request&, ResponseWriter& reply, Bridge& bridge) {
  http::writeJSON(reply, 200, capabilities(bridge.profile()));
}

void handlePublicKey(Request&, ResponseWriter& reply, Bridge& bridge) {
  if (!bridge.sealingKey()) return http::writeError(reply, 503, "device key unavailable");
  http::writeJSON(reply, 200, PublicKey{bridge.sealingKey()->publicBase64()});
}

// The desktop shell asks for this before it quits, and then watches the port close.
void handleInternalShutdown(Request& request, ResponseWriter& reply, Bridge& bridge) {
  if (!carriesBearer(request.headers.get("Authorization"), bridge.config()->shutdownToken)) {
    return http::writeError(reply, 403, "forbidden");
  }
  http::writeJSON(reply, 202, Health());
  bridge.requestShutdown();
}

}  // namespace

Followers& followers(Bridge& bridge) {
  return bridge.component<Followers>([] { return std::make_unique<Followers>(); });
}

void registerRoutes(http::RouteTable& routes, Bridge& bridge) {
  auto with = [&bridge](auto handler) {
    return [&bridge, handler](Request& request, ResponseWriter& reply) { handler(request, reply, bridge); };
  };
  routes.add("/health", http::only("GET", with(handleHealth)));
  routes.add("/info", http::only("GET", with(handleInfo)));
  routes.add("/capabilities", http::only("GET", with(handleCapabilities)));
  routes.add("/device/pubkey", http::only("GET", with(handlePublicKey)));
  routes.add("/internal/shutdown", http::only("POST", with(handleInternalShutdown)));
  if (bridge.profile() == RuntimeProfile::hosted) return;
  routes.add("/auth", with(handleAuth));
  routes.add("/config/dev-environment", with(handleDevEnvironment));
}

}  // namespace pelora

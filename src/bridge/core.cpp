#include "bridge/core.h"

#include <malloc.h>

#include "base/json_object.h"
#include "base/product_settings.h"
#include "base/version.h"
#include "bridge/generations.h"
#include "http/proxies.h"
#include "http/replies.h"

namespace pelora {

namespace {

using http::Request;
using http::ResponseWriter;

void handleHealth(Request&, ResponseWriter& reply, Bridge&) { http::writeOK(reply); }

void handleInfo(Request&, ResponseWriter& reply, Bridge& bridge) {
  auto config = bridge.config();
  // The system tells of a program whose file has been replaced as "/home/you/.local/bin/pelora-bridge (deleted)".
  std::error_code unknown;
  bool isUpToDate = fs::exists(fs::read_symlink("/proc/self/exe", unknown), unknown);
  http::writeJSON(
      reply, 200,
      json::object("name", product::bridgeName, "version", pelora::version, "up_to_date", isUpToDate, "runtime",
                   bridge.profile(), "signed_in", config->signedIn(), "tenant_id", config->tenantID, json::OmitEmpty));
}

void handleCapabilities(Request&, ResponseWriter& reply, Bridge& bridge) {
  std::vector<std::string_view> operations;
  if (bridge.profile() == RuntimeProfile::desktop) {
    operations = {"setup.adapters.discover", "setup.adapter.install", "setup.adapter.login",
                  "setup.adapter.export-credential"};
  }
  http::writeJSON(
      reply, 200,
      json::object("ProtocolVersion", bridgeProtocolVersion, "Runtime", bridge.profile(), "Operations", operations));
}

void handlePublicKey(Request&, ResponseWriter& reply, Bridge& bridge) {
  if (!bridge.sealingKey()) return http::writeError(reply, 503, "device key unavailable");
  http::writeJSON(reply, 200, json::object("public_key", bridge.sealingKey()->publicBase64()));
}

// For tool servers: some agents start them without the variables that lead to the network. The proxy's password may be
// in the answer, which only programs of this user get.
void handleProxy(Request& request, ResponseWriter& reply, Bridge&) {
  http::writeText(reply, 200, http::proxyFor(request.context, request.parameter("url")));
}

// The desktop shell asks for this before it quits, and then watches the port close.
void handleInternalShutdown(Request& request, ResponseWriter& reply, Bridge& bridge) {
  if (!carriesBearer(request.headers.get("Authorization"), bridge.config()->shutdownToken)) {
    return http::writeError(reply, 403, "forbidden");
  }
  http::writeOK(reply, 202);
  bridge.requestShutdown();
}

}  // namespace

Core::Core(Bridge& bridge, Callbacks callbacks)
    : bridge_(bridge), callbacks_(std::move(callbacks)), session_(sessionOf(*bridge.config())) {
  background_.cancel();
  doneFor_ = accountOf(*bridge.config());
}

Room Core::room() {
  Room room;
  room.answer("GET", "/health", http::with(handleHealth, bridge_));
  room.answer("GET", "/info", http::with(handleInfo, bridge_));
  room.answer("GET", "/capabilities", http::with(handleCapabilities, bridge_));
  room.answer("GET", "/device/pubkey", http::with(handlePublicKey, bridge_));
  room.answer("POST", "/internal/shutdown", http::with(handleInternalShutdown, bridge_));
  room.run("sweeper", [this](const Context& context) {
    while (context.sleep(60s)) {
      bridge_.generations().sweep();
      readConfiguration();
      ::malloc_trim(0);  // a heap by itself gives back only what lies at its end
    }
  });
  room.beforeEach = [this] { readConfiguration(); };
  if (bridge_.profile() == RuntimeProfile::hosted) return room;
  room.answer("GET", "/internal/proxy", http::with(handleProxy, bridge_));
  room.answer(http::anyMethod, "/auth", http::with(&Core::handleAuth, *this));
  room.answer("GET", "/config/dev-environment", http::with(&Core::tellDevEnvironment, *this));
  room.answer("PUT", "/config/dev-environment", http::with(&Core::handleDevEnvironment, *this));
  room.run("device-key", [this](const Context& context) { registerDeviceKey(context); });
  return room;
}

}  // namespace pelora

#include "bridge/core.h"
#include "bridge/device_key.h"
#include "http/replies.h"

namespace pelora {

namespace {

struct SignIn {
  std::string accessToken, apiBase;
  std::uint64_t tenantID = 0, userID = 0;

  void members(auto&& json) {
    json("access_token", accessToken);
    json("tenant_id", tenantID);
    json("user_id", userID);
    json("api_base", apiBase);
  }
};

struct SignedIn {
  bool ok = true;
  std::uint64_t tenantID = 0;

  void members(auto&& json) {
    json("ok", ok);
    json("tenant_id", tenantID);
  }
};

// What is empty or 0 stays as it was.
void apply(const SignIn& signIn, Config& config) {
  if (!signIn.accessToken.empty()) config.accessToken = signIn.accessToken;
  if (!signIn.apiBase.empty()) config.apiBase = signIn.apiBase;
  if (signIn.tenantID != 0) config.tenantID = signIn.tenantID;
  if (signIn.userID != 0) config.userID = signIn.userID;
}

auto scopeOf(const Config& config) { return std::tie(config.apiBase, config.tenantID, config.userID); }

}  // namespace

void Core::handleAuth(http::Request& request, http::ResponseWriter& reply) {
  reply.headers().set("Access-Control-Allow-Origin", "*");
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  auto signIn = http::readJSON<SignIn>(request);
  if (!signIn) return http::writeText(reply, 400, "bad JSON: " + signIn.error().text());

  bool newScope = false;
  std::uint64_t tenantID = 0;
  auto saved = bridge_.configuration().update([&](Config& config) {
    auto before = config;
    apply(*signIn, config);
    newScope = scopeOf(config) != scopeOf(before);
    tenantID = config.tenantID;
  });
  if (saved) {
    http::writeJSON(reply, 200, SignedIn{.tenantID = tenantID});
  } else {
    http::writeText(reply, 500, "save: " + saved.error().text());
  }
  // Unsaved or not, it holds for this process.
  bridge_.tasks().start("sign-in", [this, newScope](const Context& context) {
    if (followers_.signIn) followers_.signIn(context, newScope);
    registerDeviceKey(bridge_, context);
  });
}

}  // namespace pelora

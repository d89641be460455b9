#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/core.h"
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

// What is empty or 0 stays as it was; but a token belongs to the service that gave it.
void apply(const SignIn& signIn, Config& config) {
  auto service = config.cloudBase();
  if (!signIn.apiBase.empty()) config.apiBase = signIn.apiBase;
  if (!signIn.accessToken.empty() || config.cloudBase() != service) config.accessToken = signIn.accessToken;
  if (signIn.tenantID != 0) config.tenantID = signIn.tenantID;
  if (signIn.userID != 0) config.userID = signIn.userID;
}

}  // namespace

// So that the service can seal credentials for this device.
void Core::registerDeviceKey(const Context& context) {
  auto session = signedIn(bridge_);
  if (!session || !bridge_.sealingKey()) return;
  auto key = json::encode(
      json::object("InstallID", bridge_.device().installID(), "PublicKey", bridge_.sealingKey()->publicBase64()));
  auto response = session->fetch(context, session->post(product::cloud::deviceKey, std::move(key), 20s));
  orLog(context, "device key registration", response ? checkReply(*response) : fail(response.error()));
}

void Core::handleAuth(http::Request& request, http::ResponseWriter& reply) {
  reply.headers().set("Access-Control-Allow-Origin", "*");
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  auto signIn = http::readJSON<SignIn>(request);
  if (!signIn) return http::writeText(reply, 400, "bad JSON: " + signIn.error().text());

  std::uint64_t tenantID = 0;
  auto saved = bridge_.configuration().update([&](Config& config) {
    apply(*signIn, config);
    tenantID = config.tenantID;
  });
  handleSignIn(true);  // saved or not, it holds for this process
  if (!saved) return http::writeText(reply, 500, "save: " + saved.error().text());
  http::writeJSON(reply, 200, json::object("ok", true, "tenant_id", tenantID));
}

// People and other programs may sign in, or out, by way of the file.
void Core::readConfiguration() {
  bridge_.configuration().refresh();
  if (bridge_.profile() == RuntimeProfile::desktop) handleSignIn(false);
}

void Core::handleSignIn(bool evenIfSame) {
  if (isHandled(sessionOf(*bridge_.config()), evenIfSame)) return;
  auto held = signIns_.take(bridge_.context());  // no request is answered under a new sign-in before `atSignIn` is done
  auto session = sessionOf(*bridge_.config());
  if (!held || isHandled(session, evenIfSame)) return;
  background_.cancel();
  for (const auto& call : callbacks_.atSignIn) call(session.account != session_.account);
  auto context = bridge_.tasks().context().child();
  {
    std::lock_guard lock(mutex_);
    session_ = std::move(session);
    background_ = context;
  }
  auto started = bridge_.tasks().start("sign-in", [this, context](const Context&) {
    runAfterSignIn(context);
    context.cancel();
  });
  if (!started) context.cancel();  // the next sign-in tries again, also with the same account
  orLog("sign-in", started);
}

bool Core::isHandled(const CloudSession& session, bool evenIfSame) const {
  std::lock_guard lock(mutex_);
  return session == session_ && !(evenIfSame && background_.ended());
}

void Core::runAfterSignIn(const Context& context) try {
  auto held = backgrounds_.take(context);
  if (!held) return;
  auto account = accountOf(*bridge_.config());
  bool newScope = std::exchange(doneFor_, std::nullopt) != account, all = true;
  Tasks tasks(context);
  auto start = [&](std::function<void(const Context&)> work) {
    auto started = tasks.start("sign-in", std::move(work));
    orLog("sign-in", started);
    all &= started.has_value();
  };
  start([this](const Context& context) { registerDeviceKey(context); });
  for (const auto& call : callbacks_.afterSignIn) {
    start([&](const Context& context) { call(context, newScope); });
  }
  tasks.finish(context);
  if (all && !context.ended()) doneFor_ = account;
} catch (...) {
  reportException("sign-in");
}

}  // namespace pelora

/*
 * Sends requests to the service in the name of whoever is signed in, and gives back the body of
 * the answer. cloudGet and cloudPostText each take a CloudSession from the config as it is then,
 * and fail before any traffic when that has no token.
 */
#include "wiki/cloud.h"

#include "base/product_settings.h"
#include "base/secrets.h"

namespace pelora::wiki {

namespace {

Result<std::string> call(const Context& context, const http::ClientRequest& request) {
  auto response = TRY(http::fetch(context, request));
  TRY(checkStatus(response));
  return std::move(response.body);
}

Result<CloudSession> signedIn(Bridge& bridge) {
  CloudSession session(*bridge.config());
  // The config is read once, so address, token and account belong together.
  if (!session.token.empty()) return session;
  return fail("no access token - sign in via the desktop app or write the token to the config file");
}

}  // namespace

CloudSession::CloudSession(const Config& config)
    : base(config.cloudBase()), token(config.accessToken), account(accountOf(config)) {}

http::ClientRequest CloudSession::request(std::string_view method, std::string_view path) const {
  return {.method = std::string(method),
          .url = fmt::format("{}{}", base, path),
          .headers = {{"Authorization", "Bearer " + token}}};
}

Result<std::string> cloudGet(Bridge& bridge, const Context& context, std::string_view path) {
  auto request = TRY(signedIn(bridge)).request("GET", path);
  request.time = 15s;
  return call(context, request);
}

Result<std::string> cloudPostText(Bridge& bridge, const Context& context, std::string_view path, std::string body) {
  auto request = TRY(signedIn(bridge)).request("POST", path);
  request.headers.set("Content-Type", "application/json");
  // New for each call: the same body sent by a second call counts as another request.
  request.headers.set("Idempotency-Key", newUUID());
  request.headers.set("X-Pelora-Tool", std::string(product::bridgeName));
  request.body = std::move(body);
  request.time = 30s;
  return call(context, request);
}

Result<> checkStatus(const http::ClientResponse& response) {
  // Statuses below 400 pass, redirects among them. The error quotes at most 2000 bytes of the
  // body, as it may be a whole page.
  if (response.status < 400) return {};
  return fail("HTTP {}: {}", response.status, text::trim(text::cutBytes(response.body, 2000)));
}

}  // namespace pelora::wiki

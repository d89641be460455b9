#include "bridge/cloud.h"

#include "base/product_settings.h"
#include "base/secrets.h"

namespace pelora {

namespace {

Result<std::string> callForJSON(const Context& context, const CloudSession& session,
                                const http::ClientRequest& request) {
  auto response = TRY(session.fetch(context, request));
  TRY(checkReply(response));
  if (text::isBlank(response.body)) return fail("HTTP {}: an empty answer", response.status);
  return std::move(response.body);
}

}  // namespace

http::ClientRequest CloudSession::request(std::string_view method, std::string_view path) const {
  return {.method = std::string(method),
          .url = fmt::format("{}{}", account.service, path),
          .headers = {{"Authorization", "Bearer " + token}}};
}

http::ClientRequest CloudSession::post(std::string_view path, std::string body, Duration time) const {
  auto post = request("POST", path);
  post.headers.set("Content-Type", "application/json");
  post.body = std::move(body);
  post.time = time;
  return post;
}

Result<http::ClientResponse> CloudSession::fetch(const Context& context, const http::ClientRequest& request) const {
  auto response = TRY(http::fetch(context, request));
  if (response.status == 401) TRY(checkReply(response));
  if (!response.succeeded()) response.body = withoutToken(std::move(response.body));
  return response;
}

std::string CloudSession::withoutToken(std::string text) const {
  return token.empty() ? text : text::replaceAll(std::move(text), token, "…");
}

CloudSession sessionOf(const Config& config) { return {accountOf(config), config.accessToken}; }

Result<CloudSession> signedIn(const Bridge& bridge) {
  auto session = sessionOf(*bridge.config());
  if (!session.token.empty()) return session;
  return fail("nobody is signed in - open Pelora Desktop and sign in there");
}

Result<> checkReply(const http::ClientResponse& response) {
  if (response.status == 401) {
    return fail(errors::signInExpired, "the sign-in has expired - open Pelora Desktop and sign in again");
  }
  auto body = text::trim(response.body);
  bool isPage = body.starts_with('<');
  if (response.status >= 400) {
    auto reason = isPage ? "" : text::trim(text::cutBytes(body, 2000));
    return fail("HTTP {}{}{}", response.status, reason.empty() ? "" : ": ", reason);
  }
  if (!response.succeeded()) return fail("HTTP {}: a redirect instead of an answer", response.status);
  if (isPage) return fail("HTTP {}: a web page instead of an answer", response.status);
  return {};
}

Result<std::string> cloudGet(const Context& context, const CloudSession& session, std::string_view path,
                             Duration time) {
  auto request = session.request("GET", path);
  request.time = time;
  return callForJSON(context, session, request);
}

Result<std::string> cloudPostText(const Context& context, const CloudSession& session, std::string_view path,
                                  std::string body) {
  auto request = session.post(path, std::move(body), 30s);
  request.headers.set("Idempotency-Key", newUUID());
  request.headers.set("X-Pelora-Tool", std::string(product::bridgeName));
  return callForJSON(context, session, request);
}

}  // namespace pelora

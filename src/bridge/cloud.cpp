/*
 * Sends calls to the service with the bearer token of one CloudSession and turns the answers into
 * JSON text or errors. A call takes its session from signedIn(), builds a request with request()
 * or post(), and goes through CloudSession::fetch(), which waits out a 429 where it can and makes
 * an error of a 401. cloudGet(), cloudPost() and remoteHostRequest() then sort what came back into
 * error kinds of their own. The thread-local `asker` lets a SignedInAs object put another account
 * in place of the signed-in one on its thread.
 */
#include "bridge/cloud.h"

#include "base/product_settings.h"
#include "base/secrets.h"

namespace pelora {

namespace {

constexpr auto longestWait = 50s;  // for a service that is asked too often; agents give up a call after a minute

thread_local const CloudSession* asker = nullptr;  // see SignedInAs

// A service that talks JSON never begins like this.
bool isPage(const http::ClientResponse& response) { return text::trim(response.body).starts_with('<'); }

// As the service tells why it refused something.
struct Problem {
  std::string detail;
  json::Raw error;  // a text, or a problem of its own
  std::string message;

  void members(auto&& json) {
    json("detail", detail);
    json("error", error);
    json("message", message);
  }
};

// Takes the first of `detail`, `error` and `message` that isn't blank. An object in `error` is
// read the same way, so {"error":{"message":"full"}} gives "full". The recursion goes as deep as
// the objects are nested, which reasonOf() limits through the size of the body.
std::string reasonIn(std::string_view text) {
  auto problem = json::decode<Problem>(text).value_or(Problem());
  const auto& error = problem.error.text;
  auto inner = error.starts_with('{') ? reasonIn(error) : json::decode<std::string>(error).value_or("");
  for (auto& reason : {problem.detail, inner, problem.message}) {
    if (!text::isBlank(reason)) return reason;
  }
  return {};
}

std::string withStatus(int status, std::string_view reason) {
  // The second trim removes blanks that the cut may have left at the end. Without a reason the
  // colon goes too: "HTTP 502".
  auto shown = text::trim(text::cutBytes(text::trim(reason), 2000));
  return fmt::format("HTTP {}{}{}", status, shown.empty() ? "" : ": ", shown);
}

// mayPass() takes errors::unavailable as worth another try, so 408 and 429 share it with the 5xx;
// a 409 ends as errors::other.
const ErrorKind& kindOfStatus(int status) {
  switch (status) {
    case 403: return errors::denied;
    case 404: return errors::notFound;
    case 408:
    case 429: return errors::unavailable;
    default: return status >= 500 ? errors::unavailable : errors::other;
  }
}

// With a wrong clock commands of the service count as expired here, and signatures of this machine there.
void checkClock(const http::ClientResponse& response) {
  static FailureLog log("remote host");
  std::tm date{};
  std::string text(response.headers.get("Date"));
  // An answer without a readable Date says nothing about the clock.
  if (::strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &date) == nullptr) return;
  // timegm() reads the fields as UTC; mktime() would shift them by the local time zone.
  auto ahead = Time::now() - Time::at(::timegm(&date));
  if (ahead < 2min && ahead > -2min) return log.note({});
  log.note(fail("this computer's clock is minutes {} the service's: commands from elsewhere may be refused",
                ahead > 0s ? "ahead of" : "behind"));
}

// Checks the status and that there is a body; the JSON itself isn't parsed here.
Result<std::string> jsonOf(http::ClientResponse response) {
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

http::ClientRequest CloudSession::post(std::string_view path, std::string body, Duration quietTime) const {
  auto post = request("POST", path);
  post.headers.set("Content-Type", "application/json");
  post.body = std::move(body);
  post.quietTime = quietTime;
  return post;
}

Result<http::ClientResponse> CloudSession::fetch(const Context& context, const http::ClientRequest& request) const {
  const auto end = std::min(Clock::now() + longestWait, context.deadline().value_or(Clock::time_point::max()));
  auto response = TRY(http::fetch(context, request));
  while (response.status == 429) {
    auto told = text::toNumber<std::uint32_t>(response.headers.get("Retry-After"));
    // At least one second, so that "Retry-After: 0" doesn't repeat the call without a pause.
    auto pause = std::chrono::seconds(std::max(told.value_or(0), 1U));
    // The 429 itself goes back to the caller when no wait is told or the wait would reach the end.
    // With 30 s gone, "Retry-After: 25" would lead to 55 s, beyond the 50.
    if (!told || Clock::now() + pause >= end) break;
    TRY(context.sleep(pause));
    response = TRY(http::fetch(context, request));
  }
  // checkReply() fails for each 401, so this returns errors::signInExpired and callers never see
  // that status.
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
  if (asker && session.account != asker->account) session = *asker;  // else the token may have been renewed
  // Without an asker this also covers a process that works for another account: Bridge::config()
  // has emptied the token then.
  if (!session.token.empty()) return session;
  return fail("nobody is signed in - open Pelora Desktop and sign in there");
}

// These nest: each remembers the former asker and its destructor puts it back, so they must end in
// reverse order and on the thread that made them. asker_ is declared before former_, so it is
// complete when its address is taken.
SignedInAs::SignedInAs(CloudSession session) : asker_(std::move(session)), former_(std::exchange(asker, &asker_)) {}

SignedInAs::~SignedInAs() { asker = former_; }

std::optional<CloudSession> SignedInAs::now() { return asker ? std::optional(*asker) : std::nullopt; }

Result<CloudSession> signedIn(const Bridge& bridge, const Account& account) {
  // Heeds an asker on this thread as well. Whatever the reason for a failure here, the caller gets
  // errors::signInExpired.
  auto session = signedIn(bridge);
  if (session && session->account == account) return session;
  return fail(errors::signInExpired, "the account that this belongs to isn't signed in");
}

Result<> checkReply(const http::ClientResponse& response) {
  if (response.status == 401) {
    return fail(errors::signInExpired, "the sign-in has expired - open Pelora Desktop and sign in again");
  }
  if (response.status >= 400) return fail("{}", refusalText(response));
  if (!response.succeeded()) return fail("HTTP {}: a redirect instead of an answer", response.status);
  if (isPage(response)) return fail("HTTP {}: a web page instead of an answer", response.status);
  return {};
}

std::string reasonOf(const http::ClientResponse& refusal) {
  constexpr std::size_t longest = 16384;
  return refusal.body.size() > longest ? "" : reasonIn(refusal.body);
}

std::string refusalText(const http::ClientResponse& refusal) {
  auto reason = reasonOf(refusal);
  auto body = text::trim(refusal.body);
  // A body that begins like markup or JSON isn't shown as it is; only a reason found in it is. A
  // 503 with the body "busy" and "Retry-After: 5" reads "HTTP 503: busy; try again in 5 s".
  bool plain = !body.empty() && std::string_view("<{[").find(body.front()) == std::string_view::npos;
  auto pause = text::toNumber<std::uint32_t>(refusal.headers.get("Retry-After"));
  return withStatus(refusal.status, plain ? body : reason) + (pause ? fmt::format("; try again in {} s", *pause) : "");
}

Result<std::string> cloudGet(const Context& context, const CloudSession& session, std::string_view path,
                             Duration quietTime) {
  auto request = session.request("GET", path);
  request.quietTime = quietTime;
  return jsonOf(TRY(session.fetch(context, request)));
}

Result<std::string> cloudPost(const Context& context, const CloudSession& session, std::string_view path,
                              std::string body, const std::string& key) {
  auto request = session.post(path, std::move(body), 30s);
  // Set before fetch(), so a repeat after a 429 carries the same key.
  request.headers.set("Idempotency-Key", key.empty() ? newUUID() : key);
  request.headers.set("X-Pelora-Tool", std::string(product::bridgeName));
  auto response = TRY(session.fetch(context, request));
  // Must come before the next line, where kindOfStatus() would make it errors::unavailable.
  if (response.status == 429) return fail("{}", refusalText(response));  // nothing was done
  if (response.status >= 400) return fail(Error(refusalText(response), kindOfStatus(response.status)));
  auto answer = jsonOf(std::move(response));
  return answer ? answer : fail(errors::unavailable, "{}", answer.error().text());  // from a proxy
}

Result<std::string> remoteHostRequest(const Context& context, const CloudSession& session, std::string_view method,
                                      std::string_view path, std::string body) {
  auto request = session.request(method, path);
  if (!body.empty()) request.headers.set("Content-Type", "application/json");
  request.body = std::move(body);
  request.longestBody = 64 << 20;
  auto response = session.fetch(context, request);
  if (!response) {
    const auto& error = response.error();
    // An expired sign-in and an ended context keep their own kinds, since trying again doesn't
    // help with them; other failures to get an answer become errors::unavailable.
    bool mayPass = !error.is(errors::signInExpired) && !context.ended();
    return fail(mayPass ? Error(error.text(), errors::unavailable) : error);
  }
  checkClock(*response);
  auto status = response->status;
  // Must come before the test for a proxy, which would take this page as errors::unavailable.
  if (status == 404 && isPage(*response)) return fail(errors::pageMissing, "HTTP 404");
  bool isFromProxy = (status >= 300 && status < 400) || isPage(*response);
  if (isFromProxy) {
    // checkReply() fails in both cases, so error() is there: a redirect is no success, and a page
    // is refused with any status.
    return fail(errors::unavailable, "{}", checkReply(*response).error().text());
  }
  if (response->succeeded()) return std::move(response->body);
  auto reason = text::onOneLine(reasonOf(*response));
  return fail(Error(withStatus(status, text::cutBytes(reason, 240)), kindOfStatus(status)));
}

}  // namespace pelora

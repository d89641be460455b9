#include "agents/access/model_gateway.h"

#include <re2/re2.h>

#include "base/json_object.h"
#include "base/text.h"
#include "http/client.h"
#include "http/replies.h"
#include "http/url.h"

namespace pelora::agents {

namespace {

constexpr std::string_view gatewayPath = "/internal/model-gateway/";
constexpr std::string_view keyHeader = "x-api-key";

// Concern one connection only, or are made anew for the next one.
constexpr std::string_view hopHeaders[] = {
    "connection", "keep-alive",          "transfer-encoding", "te", "trailer", "upgrade", "proxy-connection",
    "expect",     "proxy-authorization", "proxy-authenticate"};

// In lower case: those above, and what the sender names as such itself.
std::vector<std::string> hopHeadersOf(const http::Headers& headers) {
  std::vector<std::string> names(std::begin(hopHeaders), std::end(hopHeaders));
  for (const auto& [name, value] : headers) {
    if (!text::sameIgnoringCase(name, "Connection")) continue;
    for (auto named : text::split(value, ",")) names.push_back(text::lower(text::trim(named)));
  }
  return names;
}

struct Destination {
  std::string service, path;
};

// The path is taken as it was sent: a service may tell "%2F" from "/".
Destination destinationOf(std::string_view rawPath) {
  if (!rawPath.starts_with(gatewayPath)) return {};
  rawPath.remove_prefix(gatewayPath.size());
  auto slash = std::min(rawPath.find('/'), rawPath.size());
  auto path = rawPath.substr(std::min(slash + 1, rawPath.size()));
  return {text::lower(text::trim(rawPath.substr(0, slash))), std::string(path)};
}

// Answers and lists of models. The key itself opens all that is the user's at the service: files, other keys, threads
// with their "messages".
bool isForAgents(std::string_view method, std::string_view path) {
  static const RE2 answers(R"((\w[\w.:@~-]*/)*(chat/completions|responses(/compact)?|v1/messages(/count_tokens)?))");
  static const RE2 models(R"((\w[\w.:@~-]*/)*models)");
  return method == "POST" ? RE2::FullMatch(path, answers) : method == "GET" && RE2::FullMatch(path, models);
}

struct Presented {
  std::string_view grant;
  bool asKey = false;
};

Presented grantIn(const http::Headers& headers) {
  constexpr std::string_view bearer = "Bearer ";
  auto authorization = headers.get("Authorization");
  if (authorization.starts_with(bearer)) authorization.remove_prefix(bearer.size());
  auto grant = text::trim(authorization);
  if (!grant.empty()) return {grant};
  return {text::trim(headers.get(keyHeader)), true};
}

http::Headers headersFor(const http::Headers& received, const std::string& credential, bool asKey) {
  http::Headers headers;
  auto ofHop = hopHeadersOf(received);
  for (const auto& [name, value] : received) {
    auto lower = text::lower(name);
    bool ours = lower == "authorization" || lower == keyHeader || lower == "host" || lower == "content-length";
    if (!ours && !text::isOneOf(lower, ofHop)) headers.add(name, value);
  }
  if (asKey) {
    headers.set(keyHeader, credential);
  } else {
    headers.set("Authorization", "Bearer " + credential);
  }
  return headers;
}

// Passes the body on as it arrives.
void attachBody(http::ClientRequest& call, const http::Request& request) {
  call.uploadSize = text::toNumber<std::uint64_t>(request.headers.get("Content-Length"));
  if (!request.headers.has("Transfer-Encoding") && call.uploadSize.value_or(0) == 0) return;
  call.upload = [stream = request.stream](char* buffer, std::size_t size) { return stream->read(buffer, size); };
}

// Some services repeat the key that they refuse, and agents keep what they are told. Keys of the user's own services
// may be as short as "x".
std::string withoutKey(std::string_view told, const std::string& key) {
  if (key.size() < 12) return std::string(told);
  return text::replaceAll(std::string(told), key, std::string(key.size(), '*'));
}

void startReply(http::ResponseWriter& reply, const http::ClientResponse& answer, const std::string& key) {
  auto ofHop = hopHeadersOf(answer.headers);
  for (const auto& [name, value] : answer.headers) reply.headers().remove(name);
  for (const auto& [name, value] : answer.headers) {
    if (!text::isOneOf(text::lower(name), ofHop)) reply.headers().add(name, withoutKey(value, key));
  }
  // Claude would try a key that was refused as often as a service that is busy: for three minutes.
  if (answer.status == 401) reply.headers().set("X-Should-Retry", "false");
  reply.start(answer.status);
}

// Sends the call and passes the answer on. Fails only while nothing of it has been.
Result<> forward(const Context& context, http::ClientRequest& call, const std::string& key,
                 http::ResponseWriter& reply) {
  constexpr std::size_t enoughToSend = 64 << 10;
  bool started = false, isRefusal = false;
  std::size_t waiting = 0;
  Result<> sent;
  auto flush = [&] {
    if (std::exchange(waiting, 0) > 0 && sent) sent = reply.flush();
  };
  auto head = [&](const http::ClientResponse& answer) -> Result<> {
    startReply(reply, answer, key);
    started = true;
    isRefusal = answer.status >= 400;
    waiting = 1;  // the head itself
    return {};
  };
  auto piece = [&](std::string_view bytes) -> Result<> {
    TRY(isRefusal ? reply.write(withoutKey(bytes, key)) : reply.write(bytes));
    if ((waiting += bytes.size()) >= enoughToSend) flush();
    return sent;
  };
  call.caughtUp = flush;
  auto answer = http::fetch(context, call, head, piece);
  if (answer) return {};
  if (!started) return fail(answer.error());
  flush();
  reply.breakOff();
  return {};
}

}  // namespace

ModelGateway::Services ModelGateway::publicServices() {
  return {{"anthropic", "https://api.anthropic.com"},
          {"openai", "https://api.openai.com"},
          {"openrouter", "https://openrouter.ai"}};
}

Room ModelGateway::room() {
  Room room;
  room.answer(http::anyMethod, std::string(gatewayPath),
              http::until(bridge_.shutdownRequested(), http::with(&ModelGateway::handle, *this)));
  return room;
}

Result<std::string> ModelGateway::issue(std::string_view runID, std::string_view service, std::string_view credential,
                                        Duration lifetime, int requests, std::string address) {
  auto run = text::trim(runID), secret = text::trim(credential);
  auto name = text::lower(text::trim(service));
  if (auto known = services_.find(name); known != services_.end()) address = known->second;
  if (run.empty() || secret.empty() || name.empty() || address.empty()) {
    return fail("model credential grant requires a run, supported provider, and credential");
  }
  if (lifetime <= 0s || lifetime > 12h) return fail("model credential grant expiry is outside the allowed window");
  if (requests < 1 || requests > 4096) {
    return fail("model credential grant request limit is outside the allowed range");
  }

  auto grant = "plg_" + randomHex(32);
  std::lock_guard lock(mutex_);
  grants_[sha256(grant)] = {
      std::string(run), name, {std::move(address), std::string(secret)}, Clock::now() + lifetime, requests};
  return grant;
}

void ModelGateway::revoke(std::string_view runID) {
  std::lock_guard lock(mutex_);
  std::erase_if(grants_, [&](const auto& entry) {
    if (entry.second.runID != text::trim(runID)) return false;
    entry.second.access.life.cancel();
    return true;
  });
}

Result<LentService> ModelGateway::lend(std::string_view agent, const ModelService& service) {
  constexpr std::string_view name = "lent";
  constexpr int requests = 4096;
  if (!service.active()) return LentService{service, {}};
  auto url = TRY_IN("model service", http::parseURL(openRouterAddress(agent, service.baseURL)));
  auto borrower = newUUID();
  auto grant = TRY(issue(borrower, name, service.apiKey, 12h, requests, url.origin()));
  auto path = url.target == "/" ? "" : url.target;
  return LentService{.service = {.baseURL = fmt::format("http://127.0.0.1:{}/internal/model-gateway/{}{}",
                                                        bridge_.config()->bridgePort, name, path),
                                 .model = service.model,
                                 .apiKey = std::move(grant)},
                     .grant = std::shared_ptr<const void>(this, [this, borrower](const void*) { revoke(borrower); })};
}

Result<ModelGateway::Access> ModelGateway::redeem(std::string_view grant, std::string_view service) {
  std::lock_guard lock(mutex_);
  auto found = grants_.find(sha256(text::trim(grant)));
  if (found == grants_.end() || found->second.service != service) return fail("unauthorised model gateway request");
  auto& [run, name, access, end, requests] = found->second;
  if (Clock::now() >= end || requests == 0) {
    return fail(usedUp, "The task has used up its requests to the model, or its time. Go on with a new one.");
  }
  --requests;
  return access;
}

void ModelGateway::handle(http::Request& request, http::ResponseWriter& reply) {
  auto [name, path] = destinationOf(request.rawPath);
  if (text::isBlank(path)) return http::writeText(reply, 404, "404 page not found");
  // Codex tries a WebSocket first; this status sends it to plain requests at once.
  if (text::sameIgnoringCase(request.headers.get("Upgrade"), "websocket")) {
    return http::writeText(reply, 426, "the model gateway takes no WebSocket");
  }
  auto [grant, asKey] = grantIn(request.headers);
  auto access = redeem(grant, name);
  // In this form all agents show it to people, and try no more.
  if (!access && access.error().is(usedUp)) {
    return http::writeJSON(reply, 400, json::object("error", json::object("message", access.error().text())));
  }
  if (!access && !services_.contains(name)) return http::writeText(reply, 404, "404 page not found");
  if (!access) return http::writeText(reply, 401, access.error().text());
  if (!isForAgents(request.method, path)) return http::writeText(reply, 403, "not for agents");

  http::ClientRequest call{.method = request.method,
                           .url = fmt::format("{}/{}", access->address, path),
                           .headers = headersFor(request.headers, access->credential, asKey && name == "anthropic"),
                           .time = 900s};
  if (!request.query.empty()) call.url += "?" + request.query;
  if (!http::parseURL(call.url)) return http::writeText(reply, 502, "invalid provider target");
  attachBody(call, request);
  auto context = request.context.endingWith(access->life);
  auto forwarded = forward(context, call, access->credential, reply);
  if (forwarded) return;
  if (!context.ended()) bridge_.logf("model gateway: {}", forwarded.error().text());
  std::string told = "provider request failed";
  // Agents show it to whoever has chosen the address.
  if (!services_.contains(name)) told += ": " + forwarded.error().text();
  http::writeText(reply, 502, told);
}

}  // namespace pelora::agents

/*
 * Speaks HTTP with an OpenCode server on behalf of one working folder. The public calls build a
 * path and a JSON body and hand them to ask, which sends one request and turns an answer without
 * success into an Error, or to tell, which tries several such requests in turn under one short
 * limit. Both go through url, which adds the folder to the address. The event stream has its own
 * request, whose lines are decoded one by one and given to the listener. waitForOpencode stands
 * apart: it polls a server that is starting until it answers.
 */
#include "agents/adapters/opencode/opencode_client.h"

#include "agents/adapters/agent_text_cleaner.h"
#include "base/json_value.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/client.h"
#include "http/event_stream.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestAnswer = 64 << 20;  // the list of all models alone has more than 4 MB
// Bounds what refused hands to the refusal callback, since an error page can be far longer than
// its message.
constexpr std::size_t longestRefusal = 32 << 10;

// `id` takes the place of {} in the path.
std::string pathOf(fmt::format_string<std::string> path, std::string_view id) {
  // Encoding keeps reserved characters in an id from being read as part of the path's structure.
  return fmt::format(path, http::percentEncode(id));
}

// The text comes first, then one part for each file, whose bytes travel inside the body as a
// base64 data URL. So the server needs no access to the file's path, and gets just its name.
json::Value bodyOf(const OpencodePrompt& prompt) {
  auto parts = json::Value::array({{{"type", "text"}, {"text", prompt.text}}});
  for (const auto& [path, type, bytes] : prompt.files) {
    auto url = fmt::format("data:{};base64,{}", type, toBase64(bytes));
    parts.push_back({{"type", "file"}, {"mime", type}, {"filename", path.filename().native()}, {"url", url}});
  }
  json::Value body{{"parts", std::move(parts)}};
  // Half a pair names no model, so unless both ids are there the body leaves the choice to the
  // server.
  if (!prompt.providerID.empty() && !prompt.modelID.empty()) {
    body["model"] = {{"providerID", prompt.providerID}, {"modelID", prompt.modelID}};
  }
  if (!prompt.variant.empty()) body["variant"] = prompt.variant;
  if (!prompt.system.empty()) body["system"] = prompt.system;
  return body;
}

// As a value, since the parser of free-form JSON is needed for the bodies anyway.
json::Value valueOf(const std::vector<OpencodeRule>& rules) {
  // Keeps the order of the rules, which matters because the last one that fits counts.
  auto list = json::Value::array();
  for (const auto& [permission, pattern, action] : rules) {
    list.push_back({{"permission", permission}, {"pattern", pattern}, {"action", action}});
  }
  return list;
}

// One line of the event stream. The properties stay raw at first, so that a line can be dropped
// for its missing type before they are decoded.
struct EventLine {
  std::string type;
  json::Raw properties;

  void members(auto&& json) {
    json("type", type);
    json("properties", properties);
  }
};

}  // namespace

// One request before it has an address. A null body is sent as an empty one, as for GET and
// DELETE.
struct OpencodeClient::Call {
  std::string method, path;
  json::Value body = {};
};

OpencodeClient::OpencodeClient(std::string_view address, std::string directory, Refusal refusal)
    : address_(address.substr(0, address.find_last_not_of('/') + 1)),
      directory_(std::move(directory)),
      refusal_(std::move(refusal)) {}

Result<OpencodeSession> OpencodeClient::createSession(const Context& context, std::string_view title,
                                                      const std::vector<OpencodeRule>& permission) const {
  json::Value body{{"title", title}};
  if (!directory_.empty()) body["directory"] = directory_;
  if (!permission.empty()) body["permission"] = valueOf(permission);
  auto answer = TRY(ask(context, {"POST", "/session", std::move(body)}));
  auto session = TRY_IN("new session", json::decode<OpencodeSession>(answer));
  // The id becomes part of later paths; a blank one would give "/session//message".
  if (text::isBlank(session.id)) return fail("new session without an id");
  return session;
}

Result<OpencodeSession> OpencodeClient::session(const Context& context, std::string_view id) const {
  auto answer = TRY(get(context, pathOf("/session/{}", id)));
  return json::decode<OpencodeSession>(answer);
}

Result<> OpencodeClient::permit(const Context& context, std::string_view sessionID,
                                const std::vector<OpencodeRule>& permission) const {
  TRY(ask(context, {"PATCH", pathOf("/session/{}", sessionID), {{"permission", valueOf(permission)}}}));
  return {};
}

Result<std::string> OpencodeClient::usualModel(const Context& context) const {
  // Settings, agents and what was used before have a say in it. The prompt is stored, but no model gets it.
  auto session = TRY(createSession(context, "Pelora asks for the model"));
  json::Value prompt{{"noReply", true}, {"parts", json::Value::array()}};
  // The result is kept unopened here, because a TRY would return at once on failure and leave the
  // temporary session on the server. It is opened below, after the DELETE.
  auto answer = ask(context, {"POST", pathOf("/session/{}/message", session.id), std::move(prompt)});
  (void)ask(Context().within(3s), {"DELETE", pathOf("/session/{}", session.id)});  // also once the user has stopped
  auto model = json::at<json::Raw>(TRY(std::move(answer)), "info", "model").text;
  return fmt::format("{}/{}", json::at(model, "providerID"), json::at(model, "modelID"));
}

Result<> OpencodeClient::addMCP(const Context& context, std::string_view name,
                                const std::vector<std::string>& command) const {
  json::Value server{{"type", "local"}, {"command", command}, {"enabled", true}};
  TRY(ask(context, {"POST", "/mcp", {{"name", name}, {"config", std::move(server)}}}));
  return {};
}

Result<> OpencodeClient::disconnectMCP(const Context& context, std::string_view name) const {
  TRY(ask(context, {"POST", pathOf("/mcp/{}/disconnect", name)}));
  return {};
}

Result<std::string> OpencodeClient::prompt(const Context& context, std::string_view sessionID,
                                           const OpencodePrompt& prompt) const {
  // Goes through ask and not tell, as the 10 s of tell would cut off a turn that is still at work.
  return ask(context, {"POST", pathOf("/session/{}/message", sessionID), bodyOf(prompt)});
}

Result<> OpencodeClient::promptAsync(const Context& context, std::string_view sessionID,
                                     const OpencodePrompt& prompt) const {
  // With a single call there is nothing to fall back to; tell is used for its time limit.
  return tell(context, {{"POST", pathOf("/session/{}/prompt_async", sessionID), bodyOf(prompt)}});
}

Result<> OpencodeClient::abort(const Context& context, std::string_view sessionID) const {
  return tell(context, {{"POST", pathOf("/session/{}/abort", sessionID)}});
}

Result<> OpencodeClient::replyPermission(const Context& context, std::string_view sessionID, std::string_view requestID,
                                         bool allowed, std::string_view reason) const {
  auto word = allowed ? "once" : "reject";
  // The same reply for two forms of the API, under the session and under the request alone. They
  // also differ in the name of the field: "response" and "reply".
  Call ofSession{"POST", pathOf("/session/{}", sessionID) + pathOf("/permissions/{}", requestID), {{"response", word}}};
  Call ofRequest{"POST", pathOf("/permission/{}/reply", requestID), {{"reply", word}}};
  if (allowed) return tell(context, {std::move(ofSession), std::move(ofRequest)});
  // Without a reason the agent would end its turn at once, in the middle of its work.
  ofRequest.body["message"] = firstNonBlank({reason, "The user doesn't want this. Go on without it."});
  // The request's own path goes first here, since only its body carries the message; the session's
  // path is the fallback and gives the bare word.
  return tell(context, {std::move(ofRequest), std::move(ofSession)});
}

Result<> OpencodeClient::replyQuestion(const Context& context, std::string_view requestID,
                                       const std::vector<std::string>& answers) const {
  // Both forms of the body in one: answers "a" and "b" become "answers": [["a"], ["b"]] and
  // "answer": "a". Each answer is a list of its own.
  json::Value body{{"answers", json::Value::array()}, {"answer", answers.empty() ? "" : answers.front()}};
  for (const auto& answer : answers) body["answers"].push_back(json::Value::array({answer}));
  return tell(context, {{"POST", pathOf("/question/{}/reply", requestID), body},
                        {"POST", pathOf("/question/{}/answer", requestID), body}});
}

Result<> OpencodeClient::events(const Context& context, const OpencodeListener& listener) const {
  auto open = [&](const http::ClientResponse& answer) -> Result<> {
    // Judged by the status alone, with an empty body for the refusal's text.
    if (!answer.succeeded()) return fail(refused(answer.status, {}));
    if (listener.onOpen) listener.onOpen();
    return {};
  };
  auto read = [&](const http::ServerEvent& event) -> Result<> {
    // Each line is an event, also when no empty line stands between them.
    for (auto line : text::split(event.data, "\n")) {
      // A line that can't be decoded, or has no type, is skipped without ending the stream. The
      // listener's onEvent is called unchecked, so it has to be set, unlike onOpen.
      auto event = json::decode<EventLine>(line);
      if (event && !event->type.empty()) {
        listener.onEvent({event->type, opencode::read<opencode::Properties>(event->properties)});
      }
    }
    return {};
  };
  // Silence ends this request if the listener has set a limit for it; otherwise it lasts until the
  // context or the server ends it.
  http::ClientRequest request{.url = url("/event"), .quietTime = listener.longestSilence};
  TRY(http::fetch(context, request, open, http::eachEvent(read)));
  return {};
}

Result<std::string> OpencodeClient::get(const Context& context, std::string_view path) const {
  return ask(context, {"GET", std::string(path)});
}

Result<std::string> OpencodeClient::ask(const Context& context, const Call& call) const {
  http::ClientRequest request{.method = call.method,
                              .url = url(call.path),
                              .headers = {{"Content-Type", "application/json"}, {"Accept", "application/json"}},
                              .body = call.body.is_null() ? "" : json::encode(call.body),
                              .longestBody = longestAnswer};
  auto answer = TRY(http::fetch(context, request));
  // Failures of the connection have already returned through TRY, so isRefusal can tell them from
  // an answer of the server.
  if (!answer.succeeded()) return fail(refused(answer.status, answer.body));
  return std::move(answer.body);
}

// By the first call that the server knows: its versions differ in their paths.
Result<> OpencodeClient::tell(const Context& context, const std::vector<Call>& calls) const {
  // One limit for all calls together: a fallback gets what the first call has left of the 10 s.
  auto limit = context.within(10s);
  Result<std::string> answer;
  for (const auto& call : calls) {
    answer = ask(limit, call);
    // Just an unknown path leads to the next call. After any other failure the server may already
    // have acted, and a second call could repeat it. If no path is known, the error of the last
    // one is returned.
    if (answer || !answer.error().is(errors::notFound)) break;
  }
  if (!answer) return fail(std::move(answer).error());
  return {};
}

std::string OpencodeClient::url(std::string_view path) const {
  auto url = address_ + std::string(path);
  if (directory_.empty()) return url;
  // A path may bring a query of its own: "/x" gets "?directory=", "/x?a=1" gets "&directory=".
  return url + (url.find('?') == url.npos ? '?' : '&') + "directory=" + http::percentEncode(directory_);
}

Error OpencodeClient::refused(int status, std::string_view body) const {
  // 405 counts as unknown too, so that tell goes on when a path exists but doesn't take the
  // method.
  bool unknown = status == 404 || status == 405;
  return Error(refusal_(status, text::trim(text::cutBytes(body, longestRefusal))),
               unknown ? errors::notFound : opencodeRefused);
}

Result<> waitForOpencode(const Context& context, const std::string& address) {
  auto limit = context.within(30s);
  // The time for a single request, doubled after each one that times out: 100, 200, 400, 800, 1600
  // and from then on 2000 ms. Other failures, such as a refused connection, leave it as it is.
  Duration time = 100ms;
  while (true) {
    auto answer = http::fetch(limit, {.url = address + "/global/health", .time = time});
    // Even a 404 shows that the server handles requests; from 500 on it is asked again.
    if (answer && answer->status < 500) return {};
    // A request that comes in the first moments after its port has opened is never answered.
    if (!answer && answer.error().is(errors::timedOut)) time = std::min<Duration>(2 * time, 2s);
    // The sleep ends early when either limit is over. The outer context is asked first, so that a
    // stop by the caller isn't reported as a timeout.
    if (!limit.sleep(50ms)) return context.ended() ? fail(context.cause()) : fail("timed out after 30s");
  }
}

}  // namespace pelora::agents

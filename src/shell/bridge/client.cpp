/*
 * Finds the bridge through its configuration file and posts requests to it on 127.0.0.1. A port
 * passes three tests: the file names one, portOf sees that a program of this user listens there,
 * and askWho gets the bridge's name from `/info`. Callers hand that port to one of the two posting
 * functions, which give back JSON as text. Nothing is kept between calls, so a bridge that has
 * moved to another port is found by the next lookup.
 */
#include "shell/bridge/client.h"

#include "base/product_settings.h"
#include "http/client.h"
#include "http/peer_owners.h"

namespace pelora::shell {

namespace {

// Reads exactly one JSON value and gives its text, so `{}` passes and `{} {}` fails. The
// configuration and the replies to posts go through here because json::Value::parse is told below
// not to throw and would lose the reason.
Result<json::Raw> oneValue(std::string_view text) {
  json::Reader reader(text);
  json::Raw value;
  reader.read(value);
  if (reader.peek() != 0) reader.fail("unexpected text after the end");
  TRY(reader.finish());
  return value;
}

std::string addressOf(std::uint16_t port, std::string_view route) {
  return fmt::format("http://127.0.0.1:{}{}", port, route);
}

http::ClientRequest postTo(std::uint16_t port, std::string_view route, const std::string& body) {
  http::ClientRequest request{.method = "POST", .url = addressOf(port, route), .body = body};
  request.headers.set("Content-Type", "application/json");
  return request;
}

// What the bridge says of itself; nothing where somebody else answers.
json::Value askWho(const Context& context, std::uint16_t port) {
  auto info = http::fetch(context, {.url = addressOf(port, "/info"), .time = 500ms});
  // A failed request or status becomes empty text, which parses to a discarded value instead of
  // throwing; textMember finds no name in it, so the answer is null.
  auto value = json::Value::parse(info && info->succeeded() ? info->body : "", nullptr, false);
  return textMember(value, "name") == product::bridgeName ? value : json::Value();
}

Failure notTheBridge(std::uint16_t port) {
  return fail("bridge_port {} is not the active Pelora bridge - daemon may still be starting", port);
}

}  // namespace

Result<json::Value> readBridgeConfig() {
  auto file = product::configFile();
  auto text = files::read(file);
  if (!text) return fail("read {}", text.error().text());  // which begins with the file
  // As the bridge says it when it starts with such a file.
  auto value = TRY_IN(fmt::format("load config: {}", file.string()), oneValue(*text));
  return json::Value::parse(value.text, nullptr, false);
}

std::string textMember(const json::Value& config, const char* name) {
  return config.is_object() && config.contains(name) && config[name].is_string() ? config[name].get<std::string>() : "";
}

std::uint64_t numberMember(const json::Value& config, const char* name) {
  // A negative or fractional number counts as missing: both -1 and 8080.5 give 0.
  bool has = config.is_object() && config.contains(name) && config[name].is_number_unsigned();
  return has ? config[name].get<std::uint64_t>() : 0;
}

Result<std::uint16_t> portOf(const json::Value& config) {
  auto port = std::uint16_t(numberMember(config, "bridge_port"));
  if (port == 0) return fail("bridge_port not yet written - daemon may still be starting");
  // Comes before any request, as the supervisor's shutdown posts its token to this port without
  // asking for the name.
  if (!http::isOurPort(port)) return notTheBridge(port);
  return port;
}

Result<std::uint16_t> findActiveBridgePort(const Context& context) {
  auto port = TRY(portOf(TRY(readBridgeConfig())));
  if (askWho(context, port).is_null()) return notTheBridge(port);
  return port;
}

bool isEarlierRelease(const Context& context, std::uint16_t port) {
  auto told = askWho(context, port);
  // No answer gives false, so silence isn't taken for age. A missing `up_to_date` reads as null,
  // which differs from true and so counts as earlier.
  return !told.is_null() && told.value("up_to_date", json::Value()) != true;  // the first ones don't say it
}

bool hasWorkingAgents(const Context& context) {
  auto port = findActiveBridgePort(context);
  if (!port) return false;
  auto reply = http::fetch(context, {.url = addressOf(*port, "/code-agent/runs"), .time = 3s});
  auto told = json::Value::parse(reply ? reply->body : "", nullptr, false);
  if (!told.is_object() || !told.contains("runs")) return false;
  return std::ranges::any_of(told["runs"], [](const auto& run) { return textMember(run, "state") == "running"; });
}

Result<std::string> postJSONRaw(const Context& context, std::uint16_t port, std::string_view route,
                                const std::string& body) {
  auto request = postTo(port, route, body);
  request.connectTime = 3s;
  request.quietTime = 3s;
  auto reply = TRY_IN("read", http::fetch(context, request));
  return TRY_IN("parse response", oneValue(reply.body)).text;
}

Result<std::string> postBridgeJSON(const Context& context, std::uint16_t port, std::string_view route,
                                   const std::string& body, const std::string& token) {
  auto request = postTo(port, route, body);
  request.headers.set("Authorization", "Bearer " + token);
  request.headTime = 30s;
  request.time = 60s;
  auto reply = TRY_IN("request", http::fetch(context, request));
  // Tested before the body is parsed, so an error page that isn't JSON is reported by its status,
  // such as `bridge HTTP 404 Not Found`.
  if (!reply.succeeded()) {
    auto phrase = http::reasonPhrase(reply.status);
    return fail("bridge HTTP {} {}", reply.status, phrase.empty() ? "<unknown status code>" : phrase);
  }
  return TRY_IN("parse response", oneValue(reply.body)).text;
}

}  // namespace pelora::shell

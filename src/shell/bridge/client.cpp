#include "shell/bridge/client.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/process.h"
#include "base/product_settings.h"
#include "http/client.h"

namespace pelora::shell {

namespace {

constexpr auto stepTime = 3s;

Result<json::Raw> oneValue(std::string_view text) {
  json::Reader reader(text);
  json::Raw value;
  reader.read(value);
  if (reader.peek() != 0) reader.fail("unexpected text after the end");
  TRY(reader.finish());
  return value;
}

Result<Descriptor> connectTo(std::uint16_t port) {
  Descriptor connection(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!connection) return fail(Error::ofSystem(errno));
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  if (::connect(connection.number(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return connection;
  if (errno != EINPROGRESS) return fail(Error::ofSystem(errno));
  TRY(Context().within(stepTime).waitWritable(connection.number()));
  int error = 0;
  socklen_t size = sizeof error;
  ::getsockopt(connection.number(), SOL_SOCKET, SO_ERROR, &error, &size);
  if (error != 0) return fail(Error::ofSystem(error));
  return connection;
}

Result<> send(const Descriptor& connection, std::string_view bytes) {
  while (!bytes.empty()) {
    auto size = ::send(connection.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (size >= 0) {
      bytes.remove_prefix(std::size_t(size));
    } else if (errno == EAGAIN) {
      TRY(Context().within(stepTime).waitWritable(connection.number()));
    } else if (errno != EINTR) {
      return fail(Error::ofSystem(errno));
    }
  }
  return {};
}

Result<std::string> readToEnd(const Descriptor& connection) {
  std::string reply;
  char buffer[16 << 10];
  while (true) {
    TRY(Context().within(stepTime).waitReadable(connection.number()));
    auto size = ::recv(connection.number(), buffer, sizeof buffer, 0);
    if (size == 0) return reply;
    if (size < 0 && errno != EINTR && errno != EAGAIN) return fail(Error::ofSystem(errno));
    if (size > 0) reply.append(buffer, std::size_t(size));
  }
}

}  // namespace

bool acceptsConnections(std::uint16_t port) { return connectTo(port).has_value(); }

Result<fs::path> bridgeConfigPath() {
  auto home = environmentVariable("HOME");
  if (home.empty()) home = environmentVariable("USERPROFILE");
  if (home.empty()) return fail("could not resolve home dir");
  return product::supportFolder(home) / "config.json";
}

Result<json::Value> readBridgeConfig() {
  auto file = TRY(bridgeConfigPath());
  auto text = files::read(file);
  if (!text) return fail("read {}", text.error().text());  // which begins with the file
  return json::Value::parse(TRY_IN("parse", oneValue(*text)).text, nullptr, false);
}

std::string textMember(const json::Value& config, const char* name) {
  return config.is_object() && config.contains(name) && config[name].is_string() ? config[name].get<std::string>() : "";
}

Result<std::uint16_t> portOf(const json::Value& config) {
  bool written = config.is_object() && config.contains("bridge_port") && config["bridge_port"].is_number_unsigned();
  if (!written) return fail("bridge_port not yet written - daemon may still be starting");
  return config["bridge_port"].get<std::uint16_t>();
}

Result<std::uint16_t> findActiveBridgePort() {
  if (auto path = bridgeConfigPath(); !path) return fail(path.error().in("config path"));
  auto port = TRY(portOf(TRY(readBridgeConfig())));
  auto info = http::fetch(Context(), {.url = fmt::format("http://127.0.0.1:{}/info", port), .time = 500ms});
  if (info && info->status >= 200 && info->status < 300) {
    auto value = json::Value::parse(info->body, nullptr, false);
    if (textMember(value, "name") == product::bridgeName) return port;
  }
  return fail("bridge_port {} is not the active Pelora bridge - daemon may still be starting", port);
}

Result<std::string> postJSONRaw(std::uint16_t port, std::string_view route, const std::string& body) {
  auto head = fmt::format(
      "POST {} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\nContent-Type: application/json\r\nContent-Length: {}\r\n"
      "Connection: close\r\n\r\n",
      route, port, body.size());
  auto connection = TRY_IN("connect", connectTo(port));
  TRY_IN("send headers", send(connection, head));
  TRY_IN("send body", send(connection, body));
  auto reply = TRY_IN("read", readToEnd(connection));
  auto end = reply.find("\r\n\r\n");
  if (end == reply.npos) return fail("no body separator");
  return TRY_IN("parse response", oneValue(std::string_view(reply).substr(end + 4))).text;
}

Result<std::string> postBridgeJSON(std::uint16_t port, std::string_view route, const std::string& body,
                                   const std::string& token) {
  auto reply = TRY_IN(
      "request",
      http::fetch(Context(), {.method = "POST",
                              .url = fmt::format("http://127.0.0.1:{}{}", port, route),
                              .headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}},
                              .body = body,
                              .time = 60s,
                              .headTime = 30s}));
  if (reply.status < 200 || reply.status >= 300) {
    auto phrase = http::reasonPhrase(reply.status);
    return fail("bridge HTTP {} {}", reply.status, phrase.empty() ? "<unknown status code>" : phrase);
  }
  return TRY_IN("parse response", oneValue(reply.body)).text;
}

}  // namespace pelora::shell

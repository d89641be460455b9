#include <openssl/sha.h>

#include "base/secrets.h"
#include "base/text.h"
#include "http/origins.h"
#include "http/replies.h"
#include "http/socket_stream.h"
#include "http/sockets.h"
#include "http/url.h"
#include "http/web_socket.h"

namespace pelora::http {

namespace {

constexpr Duration patience = 5s;  // for another end on this machine

// What proves that the other end has understood the request with that key.
std::string proofOf(std::string_view key) {
  auto text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  unsigned char digest[SHA_DIGEST_LENGTH];
  ::SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
  return toBase64({reinterpret_cast<const char*>(digest), sizeof digest});
}

// Whether one of the words between the commas of a header is `word`.
bool names(std::string_view header, std::string_view word) {
  auto words = text::split(header, ",");
  return std::any_of(words.begin(), words.end(),
                     [&](std::string_view each) { return text::sameIgnoringCase(text::trim(each), word); });
}

bool isUpgrade(const Headers& headers) {
  return names(headers.get("Connection"), "upgrade") && names(headers.get("Upgrade"), "websocket");
}

// Reads the answer to a handshake whose key has that proof.
Result<> readAnswer(const Context& context, SocketStream& line, std::string_view proof) {
  constexpr std::size_t longest = 16 << 10;
  std::size_t end;
  while ((end = line.buffered().find("\r\n\r\n")) == std::string_view::npos) {
    if (line.buffered().size() > longest) return fail("answer too long");
    if (TRY(line.readAhead(context)) == 0) return fail(errors::closed, "connection closed without an answer");
  }
  auto lines = text::split(line.buffered().substr(0, end), "\r\n");
  constexpr std::string_view version = "HTTP/1.1 ", name = "sec-websocket-accept:";
  if (!lines[0].starts_with(version)) return fail("no HTTP answer");
  if (!lines[0].substr(version.size()).starts_with("101"))
    return fail("refused with {}", lines[0].substr(version.size()));
  bool proven = std::any_of(lines.begin(), lines.end(), [&](std::string_view each) {
    return text::sameIgnoringCase(each.substr(0, name.size()), name) && text::trim(each.substr(name.size())) == proof;
  });
  if (!proven) return fail("no WebSocket answer");
  line.consume(end + 4);
  return {};
}

}  // namespace

Result<std::unique_ptr<WebSocket>> WebSocket::accept(Request& request, ResponseWriter& reply,
                                                     std::size_t longestMessage) {
  const auto& headers = request.headers;
  auto refuse = [&](int status, std::string_view text) {
    http::writeText(reply, status, text);
    return fail("{}", text);
  };
  if (!webSocketOriginAllowed(headers.get("Origin"), headers.get("Host"))) return refuse(403, "origin not allowed");
  auto key = text::trim(headers.get("Sec-WebSocket-Key"));
  if (request.method != "GET" || !isUpgrade(headers) || fromBase64(key).value_or("").size() != 16)
    return refuse(400, "WebSocket handshake expected");
  if (text::trim(headers.get("Sec-WebSocket-Version")) != "13") {
    reply.headers().set("Sec-WebSocket-Version", "13");
    return refuse(400, "WebSocket version 13 expected");
  }
  reply.headers().set("Connection", "Upgrade");
  reply.headers().set("Upgrade", "websocket");
  reply.headers().set("Sec-WebSocket-Accept", proofOf(key));
  reply.start(101);
  return std::unique_ptr<WebSocket>(new WebSocket(TRY(reply.takeOver()), false, longestMessage));
}

Result<std::unique_ptr<WebSocket>> WebSocket::connect(const Context& context, const std::string& text,
                                                      const Headers& headers) {
  auto url = TRY(parseURL(text));
  if (url.scheme != "ws") return fail("unsupported URL scheme {}", text::quote(url.scheme));
  auto limit = context.within(patience);
  auto host = url.host.starts_with('[') ? url.host.substr(1, url.host.size() - 2) : url.host;
  auto connection = TRY(connectTo(limit, host, url.port));
  auto line = std::make_unique<SocketStream>(std::move(connection), patience);

  auto key = toBase64(randomBytes(16));
  auto request = fmt::format(
      "GET {} HTTP/1.1\r\nHost: {}:{}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
      "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: {}\r\n",
      url.target, url.host, url.port, key);
  for (const auto& [name, value] : headers) request += fmt::format("{}: {}\r\n", name, value);
  TRY(line->write(limit, request + "\r\n"));

  TRY(readAnswer(limit, *line, proofOf(key)));
  return std::unique_ptr<WebSocket>(new WebSocket(std::move(line), true, 1 << 20));
}

}  // namespace pelora::http

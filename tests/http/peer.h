#pragma once

#include <sys/socket.h>

#include <atomic>

#include "base/tasks.h"
#include "http/socket_stream.h"
#include "http/sockets.h"

namespace pelora::http {

// The other end of a client under test: does with each connection what the test says, byte by byte.
class Peer {
 public:
  using Talk = std::function<void(const Context& context, SocketStream& line)>;

  explicit Peer(Talk talk) : listener_(openPort("127.0.0.1", 0).value()), port_(portOf(listener_)) {
    auto listen = [this, talk = std::move(talk)](const Context& context) {
      while (context.waitReadable(listener_.number())) {
        Descriptor accepted(::accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!accepted) continue;
        ++connections_;
        auto line = std::make_shared<SocketStream>(std::move(accepted), 60s);
        (void)tasks_.start("talk", [talk, line](const Context& context) { talk(context, *line); });
      }
    };
    (void)tasks_.start("peer", listen);
  }

  std::string url(std::string_view target = "/") const { return fmt::format("http://127.0.0.1:{}{}", port_, target); }
  std::uint16_t port() const { return port_; }
  int connections() const { return connections_; }

 private:
  const Descriptor listener_;
  const std::uint16_t port_;
  std::atomic<int> connections_ = 0;
  Tasks tasks_;
};

// What arrives up to and including `end`; less when the other end hangs up.
inline std::string readUntil(const Context& context, SocketStream& line, std::string_view end) {
  std::string text;
  char c = 0;
  while (!text.ends_with(end)) {
    auto size = line.read(context, &c, 1);
    if (!size || *size == 0) break;
    text += c;
  }
  return text;
}

}  // namespace pelora::http

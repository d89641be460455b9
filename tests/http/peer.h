#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>

#include "base/files.h"
#include "base/tasks.h"
#include "http/socket_stream.h"

namespace pelora::http {

// The other end of a client under test: does with each connection what the test says, byte by byte.
class Peer {
 public:
  using Talk = std::function<void(const Context& context, SocketStream& line)>;

  explicit Peer(Talk talk) : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(listener_.number(), generic, size) != 0 || ::listen(listener_.number(), 16) != 0) std::abort();
    ::getsockname(listener_.number(), generic, &size);
    port_ = ntohs(address.sin_port);
    tasks_.start("peer", [this, talk = std::move(talk)](const Context& context) {
      while (context.waitReadable(listener_.number())) {
        int accepted = ::accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC);
        if (accepted < 0) continue;
        ++connections_;
        tasks_.start("talk", [talk, accepted](const Context& context) {
          SocketStream line(accepted, 60s);
          talk(context, line);
        });
      }
    });
  }

  std::string url(std::string_view target = "/") const { return fmt::format("http://127.0.0.1:{}{}", port_, target); }
  std::uint16_t port() const { return port_; }
  int connections() const { return connections_; }

 private:
  Descriptor listener_;
  std::uint16_t port_ = 0;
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

/*
 * Opens TCP sockets for both ends of a connection. connectTo() and openPort() both turn the text
 * into an address with parse() and get a socket that doesn't block from openSocket(), so waiting
 * is left to the context or the caller. portForServer() finds a port by opening it for a trial.
 */
#include "http/sockets.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <random>

namespace pelora::http {

namespace {

using Address = std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)>;

Result<Address> parse(const std::string& text, std::uint16_t port) {
  addrinfo hints{}, *found = nullptr;
  // With these flags getaddrinfo() accepts numbers only and asks no name server, which is why
  // "localhost" is replaced by hand.
  hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
  hints.ai_socktype = SOCK_STREAM;
  auto address = text == "localhost" ? "127.0.0.1" : text.c_str();
  if (::getaddrinfo(address, std::to_string(port).c_str(), &hints, &found) != 0) return fail("{} is no address", text);
  return Address(found, ::freeaddrinfo);
}

// What is accepted from a listener takes the option over.
Result<Descriptor> openSocket(const addrinfo& address) {
  Descriptor opened(::socket(address.ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!opened) return fail(Error::ofSystem(errno));
  // Small writes go out at once instead of waiting until earlier ones are acknowledged.
  int on = 1;
  ::setsockopt(opened.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return opened;
}

}  // namespace

Result<Descriptor> connectTo(const Context& context, const std::string& text, std::uint16_t port) {
  auto address = TRY(parse(text, port));
  auto line = TRY(openSocket(*address));
  if (::connect(line.number(), address->ai_addr, address->ai_addrlen) == 0) return line;
  if (errno != EINPROGRESS) return fail(Error::ofSystem(errno));
  TRY(context.waitWritable(line.number()));
  // Being writable only means that the attempt is over; whether it succeeded is told by SO_ERROR.
  int error = 0;
  socklen_t size = sizeof error;
  ::getsockopt(line.number(), SOL_SOCKET, SO_ERROR, &error, &size);
  if (error != 0) return fail(Error::ofSystem(error));
  return line;
}

Result<Descriptor> openPort(const std::string& text, std::uint16_t port) {
  auto address = TRY(parse(text, port));
  auto listener = TRY(openSocket(*address));
  // Lets a restarted server have its port again while old connections to it still linger in
  // TIME_WAIT.
  int on = 1;
  ::setsockopt(listener.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  bool listens = ::bind(listener.number(), address->ai_addr, address->ai_addrlen) == 0 &&
                 ::listen(listener.number(), SOMAXCONN) == 0;
  if (!listens) return fail(Error::ofSystem(errno));
  return listener;
}

std::uint16_t portOf(const Descriptor& listener) {
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  ::getsockname(listener.number(), reinterpret_cast<sockaddr*>(&own), &size);
  return ntohs(reinterpret_cast<sockaddr_in*>(&own)->sin_port);  // at the same place in sockaddr_in6
}

Result<std::uint16_t> portForServer() {
  std::random_device random;
  std::uniform_int_distribution<int> ports(20'000, 32'000);  // systems give connections those above
  for (int attempt = 1;; ++attempt) {
    auto listener = openPort("127.0.0.1", std::uint16_t(ports(random)));
    if (listener) return portOf(*listener);
    // Any failure leads to another random port, which may be one already tried; the hundredth is
    // reported.
    if (attempt == 100) return fail(listener.error());
  }
}

}  // namespace pelora::http

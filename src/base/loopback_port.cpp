#include "base/loopback_port.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <random>

#include "base/files.h"

namespace pelora {

// Systems give connections ports above these. One of theirs could be taken again before the server has it.
Result<std::uint16_t> freeLoopbackPort() {
  std::random_device random;
  std::uniform_int_distribution<int> ports(20'000, 32'000);
  int error = 0;
  for (int attempt = 0; attempt < 100; ++attempt) {
    auto port = std::uint16_t(ports(random));
    Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    auto* generic = reinterpret_cast<const sockaddr*>(&address);
    if (listener && ::bind(listener.number(), generic, sizeof address) == 0) return port;
    error = errno;
  }
  return fail(Error::ofSystem(error));
}

}  // namespace pelora

#include "base/loopback_port.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include "base/files.h"

namespace pelora {

Result<std::uint16_t> freeLoopbackPort() {
  Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  if (!listener || ::bind(listener.number(), generic, size) != 0 ||
      ::getsockname(listener.number(), generic, &size) != 0) {
    return fail(Error::ofSystem(errno));
  }
  return ntohs(address.sin_port);
}

}  // namespace pelora

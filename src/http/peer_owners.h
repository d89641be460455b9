#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include "base/files.h"

namespace pelora::http {

// Tells which user's program has the other end of a connection within this machine. For one thread at a time.
class PeerOwners {
 public:
  // Fails where the system doesn't tell.
  static Result<PeerOwners> open();

  // Fails when nobody has the other end any more, whose last owner no system remembers.
  Result<uid_t> ownerOf(const Descriptor& connection);

 private:
  explicit PeerOwners(Descriptor system) : system_(std::move(system)) {}
  Result<uid_t> ask(const sockaddr_storage& end, const sockaddr_storage& otherEnd);

  Descriptor system_;
  std::uint32_t questions_ = 0;
};

}  // namespace pelora::http

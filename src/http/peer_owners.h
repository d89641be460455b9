#pragma once

#include <netinet/in.h>
#include <sys/types.h>

#include "base/files.h"

namespace pelora::http {

// Whether a program of that user may pass for one of ours: this user's, or root's.
bool isOurs(uid_t owner);

// Tells which user's program has the other end of a connection within this machine. For one thread at a time.
class PeerOwners {
 public:
  // Fails where the system doesn't tell.
  static Result<PeerOwners> open();

  // Fails when the other end is closed: the system has forgotten its owner then.
  Result<uid_t> ownerOf(const Descriptor& connection);

  // Fails when nobody listens at that port of the loopback address.
  Result<uid_t> ownerOfListener(std::uint16_t port);

 private:
  explicit PeerOwners(Descriptor system) : system_(std::move(system)) {}
  Result<uid_t> ask(const sockaddr_storage& end, const sockaddr_storage& otherEnd, bool listens = false);

  Descriptor system_;
  std::uint32_t questions_ = 0;
};

// Whether a program of ours listens at a port of this machine's loopback address. Any user may take one that it has
// left. True where the system can't tell.
bool isOurPort(std::uint16_t port);

}  // namespace pelora::http

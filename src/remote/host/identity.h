#pragma once

#include <string>
#include <string_view>

#include "bridge/configuration.h"

namespace pelora::remote {

// The Ed25519 key with which this desktop signs what it tells the service: `remote_host.key` in the
// data folder, the 32-byte seed and the public key behind it.
class RemoteHostIdentity {
 public:
  explicit RemoteHostIdentity(std::string key) : key_(std::move(key)) {}

  std::string publicBase64() const;
  std::string signBase64(std::string_view bytes) const;

 private:
  std::string key_;
};

// Made when missing. A file of another length is refused and left alone.
Result<RemoteHostIdentity> loadOrCreateRemoteHostIdentity(const Config& config);

// Whether an Authorization header is exactly "Bearer " and `token`, in the same time wherever they
// differ. An empty token is compared like any other.
bool sameRemoteHostAccessToken(std::string_view authorization, std::string_view token);

}  // namespace pelora::remote

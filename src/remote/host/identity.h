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

}  // namespace pelora::remote

#include "remote/host/identity.h"

#include "base/crypto.h"
#include "base/secrets.h"

namespace pelora::remote {

std::string RemoteHostIdentity::publicBase64() const { return toBase64(std::string_view(key_).substr(32)); }

std::string RemoteHostIdentity::signBase64(std::string_view bytes) const { return toBase64(sign(bytes, key_)); }

Result<RemoteHostIdentity> loadOrCreateRemoteHostIdentity(const Config& config) {
  auto file = config.dataFolder() / "remote_host.key";
  return RemoteHostIdentity(TRY(loadOrCreateKey(file, "remote host identity", 64, newSigningKey)));
}

}  // namespace pelora::remote

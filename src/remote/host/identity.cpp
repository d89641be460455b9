#include "remote/host/identity.h"

#include <sodium.h>

#include "base/secrets.h"

namespace pelora::remote {

namespace {

using PrivateKey = RemoteHostIdentity::PrivateKey;

std::string_view textOf(const unsigned char* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

PrivateKey newPrivateKey() {
  PrivateKey key;
  unsigned char publicKey[crypto_sign_PUBLICKEYBYTES];
  ::crypto_sign_keypair(publicKey, key.data());
  return key;
}

Result<> writeRemoteHostIdentity(const fs::path& file, const PrivateKey& key) {
  TRY(files::makeFolders(file.parent_path()));
  return files::create(file, textOf(key.data(), key.size()));
}

}  // namespace

std::string RemoteHostIdentity::publicBase64() const {
  constexpr auto size = crypto_sign_PUBLICKEYBYTES;
  return toBase64(textOf(key_.data() + key_.size() - size, size));
}

std::string RemoteHostIdentity::signBase64(std::string_view bytes) const {
  unsigned char signature[crypto_sign_BYTES];
  ::crypto_sign_detached(signature, nullptr, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
                         key_.data());
  return toBase64(textOf(signature, sizeof signature));
}

Result<RemoteHostIdentity> loadOrCreateRemoteHostIdentity(const Config& config) {
  auto file = config.dataFolder() / "remote_host.key";
  auto stored = files::read(file);
  if (!stored && stored.error().is(errors::notFound)) {
    auto written = writeRemoteHostIdentity(file, newPrivateKey());
    if (!written && !written.error().is(errors::exists)) return fail(written.error());
    stored = files::read(file);  // another process may have been first
  }
  if (!stored) return fail(stored.error().in("read remote host identity"));
  PrivateKey key;
  if (stored->size() != key.size()) return fail("invalid remote host identity length: {}", stored->size());
  std::copy(stored->begin(), stored->end(), key.begin());
  wipe(*stored);
  return RemoteHostIdentity(key);
}

bool sameRemoteHostAccessToken(std::string_view authorization, std::string_view token) {
  return sameSecret(authorization, fmt::format("Bearer {}", token));
}

}  // namespace pelora::remote

#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/result.h"

namespace pelora {

// Random bytes as lower-case hexadecimal text, two digits each.
std::string randomHex(std::size_t bytes);
std::string newUUID();

std::string toBase64(std::string_view bytes);
Result<std::string> fromBase64(std::string_view text);  // standard alphabet, with padding
std::string toHex(std::string_view bytes);

std::string sha256(std::string_view bytes);  // 32 raw bytes

// Takes the same time wherever two texts differ.
bool sameSecret(std::string_view a, std::string_view b);

// Whether an Authorization header is exactly "Bearer " and `token`. Never for an empty token.
bool carriesBearer(std::string_view authorization, std::string_view token);

// Overwrites a secret that is no longer needed.
void wipe(std::string& secret);

// The device's key pair for sealed values: others encrypt with the public key, only this device can
// open. Anonymous X25519 sealed boxes.
class SealingKey {
 public:
  // From the file, which is made when missing. A file of another length is refused and left alone.
  static Result<SealingKey> loadOrCreate(const fs::path& file);

  std::string publicBase64() const;
  Result<std::string> open(std::string_view sealedBase64) const;

 private:
  std::array<unsigned char, 32> secret_{}, public_{};
};

}  // namespace pelora

#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/files.h"

struct evp_md_ctx_st;

// Digests, signatures and encryption. Keys, digests and signatures are raw bytes.
namespace pelora {

// SHA-256 of what comes in pieces.
class Sha256 {
 public:
  Sha256();

  void add(std::string_view piece);
  // A whole file; tells its size.
  Result<std::uint64_t> addFile(const Context& context, const fs::path& file);

  std::string digest() const;  // 32 bytes, of all that came so far

 private:
  struct Free {
    void operator()(evp_md_ctx_st* state) const;
  };
  std::unique_ptr<evp_md_ctx_st, Free> state_;
};

std::string sha256(std::string_view bytes);
Result<std::string> sha256OfFile(const Context& context, const fs::path& file);

// Ed25519. The private key is the 32-byte seed with the public key behind it.
std::string newSigningKey();
std::string sign(std::string_view message, std::string_view privateKey);
bool isSigned(std::string_view message, std::string_view signature, std::string_view publicKey);
// The same with signature and key as they travel: in Base64, perhaps with white space around.
bool isSignedBase64(std::string_view message, std::string_view signature, std::string_view publicKey);

// AES-256-GCM with a key of 32 bytes. The sealed value is a random nonce of 12 bytes, the encrypted text
// and a tag of 16. `owner` is what the value belongs to: it isn't kept, and only the same one opens it.
Result<std::string> seal(std::string_view key, std::string_view text, std::string_view owner = {});
Result<std::string> unseal(std::string_view key, std::string_view sealed, std::string_view owner = {});

// The `size` bytes of a key file. A missing one is made, of random bytes or by `newKey`, once however many
// processes start together. One of another length is left alone: `damagedKey`.
inline constexpr ErrorKind damagedKey{"damaged key"};
Result<std::string> loadOrCreateKey(const fs::path& file, std::string_view name, std::size_t size = 32,
                                    const std::function<std::string()>& newKey = {});

// The device's key pair for sealed values: others encrypt with the public key, only this device can
// open. Anonymous X25519 sealed boxes.
class SealingKey {
 public:
  static Result<SealingKey> loadOrCreate(const fs::path& file);

  std::string publicBase64() const;
  Result<std::string> open(std::string_view sealedBase64) const;

 private:
  std::array<unsigned char, 32> secret_{}, public_{};
};

}  // namespace pelora

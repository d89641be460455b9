#include "base/crypto.h"

#include <openssl/evp.h>
#include <sodium.h>

#include "base/secrets.h"
#include "base/text.h"

namespace pelora {

namespace {

constexpr std::size_t nonceSize = 12, tagSize = 16;

struct FreeCipher {
  void operator()(EVP_CIPHER_CTX* cipher) const { ::EVP_CIPHER_CTX_free(cipher); }
};
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, FreeCipher>;

// Ready for the text, which it encrypts or decrypts.
Result<Cipher> cipherFor(std::string_view key, std::string_view nonce, std::string_view owner, bool encrypt) {
  if (key.size() != 32) return fail("a key of {} bytes instead of 32", key.size());
  Cipher cipher(::EVP_CIPHER_CTX_new());
  int size = 0;
  bool ready =
      ::EVP_CipherInit_ex(cipher.get(), ::EVP_aes_256_gcm(), nullptr, bytesOf(key), bytesOf(nonce), encrypt) == 1 &&
      ::EVP_CipherUpdate(cipher.get(), nullptr, &size, bytesOf(owner), int(owner.size())) == 1;
  if (!ready) return fail("AES-256-GCM isn't available");
  return cipher;
}

}  // namespace

void Sha256::Free::operator()(evp_md_ctx_st* state) const { ::EVP_MD_CTX_free(state); }

Sha256::Sha256() : state_(::EVP_MD_CTX_new()) { ::EVP_DigestInit_ex(state_.get(), ::EVP_sha256(), nullptr); }

void Sha256::add(std::string_view piece) { ::EVP_DigestUpdate(state_.get(), piece.data(), piece.size()); }

Result<std::uint64_t> Sha256::addFile(const Context& context, const fs::path& file) {
  std::uint64_t total = 0;
  TRY(files::readPieces(context, file, [&](std::string_view piece) -> Result<> {
    add(piece);
    total += piece.size();
    return {};
  }));
  return total;
}

std::string Sha256::digest() const {
  Sha256 copy;
  std::string digest(32, '\0');
  ::EVP_MD_CTX_copy_ex(copy.state_.get(), state_.get());
  ::EVP_DigestFinal_ex(copy.state_.get(), bytesOf(digest), nullptr);
  return digest;
}

std::string sha256(std::string_view bytes) {
  // Looked up each time, it would cost more than a short text.
  static const auto* algorithm = ::EVP_MD_fetch(nullptr, "SHA256", nullptr);
  std::string digest(32, '\0');
  ::EVP_Digest(bytes.data(), bytes.size(), bytesOf(digest), nullptr, algorithm, nullptr);
  return digest;
}

Result<std::string> sha256OfFile(const Context& context, const fs::path& file) {
  Sha256 hash;
  TRY(hash.addFile(context, file));
  return hash.digest();
}

std::string newSigningKey() {
  std::string key(crypto_sign_SECRETKEYBYTES, '\0');
  unsigned char publicKey[crypto_sign_PUBLICKEYBYTES];  // also the second half of the other
  ::crypto_sign_keypair(publicKey, bytesOf(key));
  return key;
}

std::string sign(std::string_view message, std::string_view privateKey) {
  std::string signature(crypto_sign_BYTES, '\0');
  ::crypto_sign_detached(bytesOf(signature), nullptr, bytesOf(message), message.size(), bytesOf(privateKey));
  return signature;
}

bool isSigned(std::string_view message, std::string_view signature, std::string_view publicKey) {
  return signature.size() == crypto_sign_BYTES && publicKey.size() == crypto_sign_PUBLICKEYBYTES &&
         ::crypto_sign_verify_detached(bytesOf(signature), bytesOf(message), message.size(), bytesOf(publicKey)) == 0;
}

bool isSignedBase64(std::string_view message, std::string_view signature, std::string_view publicKey) {
  auto signatureBytes = fromBase64(text::trim(signature)), keyBytes = fromBase64(text::trim(publicKey));
  return signatureBytes && keyBytes && isSigned(message, *signatureBytes, *keyBytes);
}

Result<std::string> seal(std::string_view key, std::string_view text, std::string_view owner) {
  if (text.size() > 1 << 30) return fail(errors::tooLarge, "more than 1 GiB to encrypt");
  auto sealed = randomBytes(nonceSize);
  auto cipher = TRY(cipherFor(key, sealed, owner, true));
  sealed.resize(nonceSize + text.size() + tagSize);
  auto* encrypted = bytesOf(sealed) + nonceSize;
  int size = 0;
  ::EVP_CipherUpdate(cipher.get(), encrypted, &size, bytesOf(text), int(text.size()));
  ::EVP_CipherFinal_ex(cipher.get(), encrypted + size, &size);
  ::EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, encrypted + text.size());
  return sealed;
}

Result<std::string> unseal(std::string_view key, std::string_view sealed, std::string_view owner) {
  if (sealed.size() < nonceSize + tagSize) return fail("sealed value too short");
  auto cipher = TRY(cipherFor(key, sealed, owner, false));
  auto encrypted = sealed.substr(nonceSize, sealed.size() - nonceSize - tagSize);
  std::string tag(sealed.substr(sealed.size() - tagSize)), text(encrypted.size(), '\0');
  int size = 0;
  ::EVP_CipherUpdate(cipher.get(), bytesOf(text), &size, bytesOf(encrypted), int(encrypted.size()));
  ::EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data());
  if (::EVP_CipherFinal_ex(cipher.get(), bytesOf(text) + size, &size) == 1) return text;
  wipe(text);
  return fail("wrong key or damaged value");
}

Result<std::string> loadOrCreateKey(const fs::path& file, std::string_view name, std::size_t size,
                                    const std::function<std::string()>& newKey) {
  auto stored = files::read(file, 4096);
  if (!stored && stored.error().is(errors::notFound)) {
    TRY(files::makeFolders(file.parent_path()));
    auto fresh = newKey ? newKey() : randomBytes(size);
    auto made = files::create(file, fresh);
    wipe(fresh);
    if (!made && !made.error().is(errors::exists)) return fail(made.error());
    stored = files::read(file, 4096);  // another process may have been first
  }
  if (!stored) return fail(stored.error().in(fmt::format("read {}", name)));
  if (stored->size() == size) return stored;
  return fail(damagedKey, "invalid {} length: {}. Restore {}, or remove it for a new one", name, stored->size(),
              file.string());
}

Result<SealingKey> SealingKey::loadOrCreate(const fs::path& file) {
  SealingKey key;
  auto secret = TRY(loadOrCreateKey(file, "device key", key.secret_.size()));
  std::copy(secret.begin(), secret.end(), key.secret_.begin());
  wipe(secret);
  ::crypto_scalarmult_base(key.public_.data(), key.secret_.data());
  return key;
}

std::string SealingKey::publicBase64() const {
  return toBase64({reinterpret_cast<const char*>(public_.data()), public_.size()});
}

Result<std::string> SealingKey::open(std::string_view sealedBase64) const {
  auto sealed = TRY_IN("sealedbox: decode sealed value", fromBase64(sealedBase64));
  constexpr std::string_view broken = "sealedbox: open failed (wrong key or corrupt ciphertext)";
  if (sealed.size() < crypto_box_SEALBYTES) return fail("{}", broken);
  std::string opened(sealed.size() - crypto_box_SEALBYTES, '\0');
  if (::crypto_box_seal_open(bytesOf(opened), bytesOf(sealed), sealed.size(), public_.data(), secret_.data()) != 0) {
    return fail("{}", broken);
  }
  return opened;
}

}  // namespace pelora

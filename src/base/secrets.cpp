/*
 * Wraps libsodium for random values, text encodings and the handling of secrets. Random ids begin
 * as raw bytes from randomBytes and go through toHex, and the header check leaves its comparison
 * to sameSecret.
 */
#include "base/secrets.h"

#include <sodium.h>

#include "base/text.h"

namespace pelora {

std::string randomBytes(std::size_t count) {
  std::string bytes(count, '\0');
  ::randombytes_buf(bytes.data(), count);
  return bytes;
}

std::string toHex(std::string_view bytes) {
  // One more for the null that libsodium writes: 16 bytes need 33 characters, of which 32 remain.
  std::string text(bytes.size() * 2 + 1, '\0');
  ::sodium_bin2hex(text.data(), text.size(), bytesOf(bytes), bytes.size());
  text.pop_back();
  return text;
}

std::string randomHex(std::size_t bytes) { return toHex(randomBytes(bytes)); }

std::string newUUID() {
  auto bytes = randomBytes(16);
  // Sets version 4, and the next line the variant: 0xAB becomes 0x4B here, 0xFF becomes 0xBF
  // there.
  bytes[6] = char((bytes[6] & 0x0F) | 0x40);
  bytes[8] = char((bytes[8] & 0x3F) | 0x80);
  auto text = toHex(bytes);
  // In ascending order, since each place counts the dashes already put in: 13 is 8 + 1 + 4.
  for (auto at : {8, 13, 18, 23}) text.insert(std::size_t(at), "-");
  return text;
}

bool isUUID(std::string_view id) {
  constexpr std::string_view form = "00000000-0000-0000-0000-000000000000";
  auto fits = [](char c, char place) { return place == '-' ? c == '-' : text::hexDigit(c) >= 0; };
  return std::equal(id.begin(), id.end(), form.begin(), form.end(), fits);
}

std::string toBase64(std::string_view bytes) {
  std::string text(sodium_base64_encoded_len(bytes.size(), sodium_base64_VARIANT_ORIGINAL), '\0');
  ::sodium_bin2base64(text.data(), text.size(), bytesOf(bytes), bytes.size(), sodium_base64_VARIANT_ORIGINAL);
  text.pop_back();
  return text;
}

Result<std::string> fromBase64(std::string_view text) {
  std::string bytes(text.size() / 4 * 3 + 3, '\0');
  std::size_t size = 0;
  const char* end = nullptr;
  bool whole = ::sodium_base642bin(bytesOf(bytes), bytes.size(), text.data(), text.size(), "\r\n", &size, &end,
                                   sodium_base64_VARIANT_ORIGINAL) == 0;
  // Given `end`, libsodium reports success even when it stops early, so only that pointer tells of
  // trailing characters.
  if (!whole || end != text.data() + text.size()) return fail("illegal base64 data");
  bytes.resize(size);
  return bytes;
}

bool sameSecret(std::string_view a, std::string_view b) {
  return a.size() == b.size() && ::sodium_memcmp(a.data(), b.data(), a.size()) == 0;
}

bool carriesBearer(std::string_view authorization, std::string_view token) {
  constexpr std::string_view scheme = "Bearer ";
  return !token.empty() && authorization.starts_with(scheme) && sameSecret(authorization.substr(scheme.size()), token);
}

void wipe(std::string& secret) {
  ::sodium_memzero(secret.data(), secret.size());
  // Only now: a string cleared first would have size 0, and nothing would be overwritten.
  secret.clear();
}

}  // namespace pelora

#include "shell/updates/minisign.h"

#include <sodium.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"

// The compiler knows how long these texts are and takes their moves for overreads.
#pragma GCC diagnostic ignored "-Wstringop-overread"

namespace pelora::shell {

namespace {

constexpr std::size_t algorithmSize = 2, keyNumberSize = 8;
constexpr std::size_t headSize = algorithmSize + keyNumberSize;

// A line of Base64, of exactly that many bytes.
Result<std::string> bytesIn(const std::vector<std::string>& lines, std::size_t line, std::size_t size) {
  auto bytes = fromBase64(line < lines.size() ? std::string_view(lines[line]) : std::string_view());
  if (!bytes || bytes->size() != size) return fail("no minisign file");
  return bytes;
}

Result<std::vector<std::string>> linesOf(std::string_view file) {
  std::vector<std::string> lines;
  auto text = TRY(fromBase64(text::trim(file)));
  for (auto line : text::split(text, "\n")) lines.emplace_back(text::trim(line));
  return lines;
}

std::string digestOf(std::string_view content) {
  std::string digest(crypto_generichash_BYTES_MAX, '\0');
  ::crypto_generichash(bytesOf(digest), digest.size(), bytesOf(content), content.size(), nullptr, 0);
  return digest;
}

}  // namespace

Result<> checkSignature(std::string_view content, std::string_view signatureFile, std::string_view publicKeyFile) {
  auto keyLines = TRY_IN("public key", linesOf(publicKeyFile));
  auto key = TRY_IN("public key", bytesIn(keyLines, 1, headSize + crypto_sign_PUBLICKEYBYTES));
  auto lines = TRY_IN("signature", linesOf(signatureFile));
  auto signature = TRY_IN("signature", bytesIn(lines, 1, headSize + crypto_sign_BYTES));
  auto whole = TRY_IN("signature", bytesIn(lines, 3, crypto_sign_BYTES));

  std::string_view keyNumber(key.data() + algorithmSize, keyNumberSize),
      publicKey(key.data() + headSize, crypto_sign_PUBLICKEYBYTES);
  std::string_view own(signature.data() + headSize, crypto_sign_BYTES);
  if (signature.compare(algorithmSize, keyNumberSize, keyNumber) != 0) return fail("signed with another key");

  auto algorithm = std::string_view(signature).substr(0, algorithmSize);
  if (algorithm != "ED" && algorithm != "Ed") return fail("unknown signature algorithm");
  bool valid = isSigned(algorithm == "ED" ? digestOf(content) : std::string(content), own, publicKey);

  // The comment names what was signed; it has a signature of its own.
  constexpr std::string_view prefix = "trusted comment: ";
  std::string_view comment(lines[2]);
  bool trusted = comment.starts_with(prefix) &&
                 isSigned(fmt::format("{}{}", own, comment.substr(prefix.size())), whole, publicKey);
  if (!valid || !trusted) return fail("the signature doesn't fit");
  return {};
}

}  // namespace pelora::shell

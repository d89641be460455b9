/*
 * Cleans a foreign message step by step: known keys, named secrets, bearer tokens and paths are
 * replaced, then the rest is trimmed and cut.
 */
#include "bridge/diagnostic_text.h"

#include <re2/re2.h>

#include "base/known_keys.h"
#include "base/paths_in_text.h"
#include "base/text.h"

namespace pelora {

std::string sanitizeManagedDiagnostic(std::string_view text) {
  constexpr std::size_t longest = 1000;
  // password: …, access_token=…, "apiKey": "…", also within a quoted text
  static const RE2 secret(std::string("(?i)(") + secretName + R"re()[\\"']*\s*[:=]\s*("[^"]*"|'[^']*'|[^\s,;]+))re");
  // At least 16 characters must follow, so ordinary words such as "bearer token" stay readable.
  static const RE2 bearer(R"re((?i)\b(bearer)\s+[\w.~+/=-]{16,})re");

  auto clean = withoutKeys(std::string(text));
  RE2::GlobalReplace(&clean, secret, R"(\1=[redacted])");
  RE2::GlobalReplace(&clean, bearer, R"(\1 [redacted])");
  clean = replacePaths(clean, {}, [](std::string_view) { return "local path"; });
  std::erase(clean, '\0');
  auto trimmed = text::trim(clean);
  // Cutting comes last: a secret split at the limit might no longer match the patterns above.
  auto cut = text::cutBytes(trimmed, longest);
  return std::string(cut) + (cut.size() < trimmed.size() ? "..." : "");
}

}  // namespace pelora

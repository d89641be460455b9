#include "base/known_keys.h"

#include <re2/re2.h>

namespace pelora {

std::string withoutKeys(std::string text) {
  struct Secret {
    RE2 pattern;
    const char* shown = R"(\1[redacted])";
  };
  static const Secret secrets[] = {
      // https://user:password@…
      {R"re((\b[A-Za-z][A-Za-z0-9+.-]*://)[^\s/@"'`;&|<>()]+@)re", R"(\1[redacted]@)"},
      {R"re((\bcurl\b[^;&|]*\s(?:-u|--user|--proxy-user)[\s=]\s*["']?)[^\s:"']+:[^\s"'`,;&|<>()]+)re"},
      {std::string(R"re((\b))re") + knownKey},
      // A file's private key, or the half of one.
      {R"re(()-----BEGIN [A-Z ]*PRIVATE KEY-----(?:[\w+/=\s:,\\-]*?-----END [A-Z ]*PRIVATE KEY-----|)re"
       R"re((?:(?:\s|\\n)*[A-Za-z0-9+/=]{16,})*))re"},
      {R"re(()(?:[A-Za-z0-9+/=]{16,}\s+)*[A-Za-z0-9+/=]+\s*-----END [A-Z ]*PRIVATE KEY-----)re"},
  };
  for (const auto& [pattern, shown] : secrets) RE2::GlobalReplace(&text, pattern, shown);
  return text;
}

}  // namespace pelora

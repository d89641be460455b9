#include "base/known_keys.h"

#include <re2/re2.h>

namespace pelora {

namespace {

struct Secret {
  RE2 pattern;
  const char* shown = R"(\1[redacted])";
};

template <std::size_t count>
std::string without(const Secret (&secrets)[count], std::string text) {
  for (const auto& [pattern, shown] : secrets) RE2::GlobalReplace(&text, pattern, shown);
  return text;
}

}  // namespace

std::string withoutPrivateKeys(std::string text) {
  // A file's key, or the half of one. Code that looks for its first line has none.
  static const Secret secrets[] = {
      {R"re(()-----BEGIN [A-Z ]*PRIVATE KEY-----(?:[\w+/=\s:,\\-]*?[\w+/=]{16}[\w+/=\s\\]*?-----END )re"
       R"re([A-Z ]*PRIVATE KEY-----|(?:(?:\s|\\n)*[A-Za-z0-9+/=]{16,})+))re"},
      {R"re(()(?:[A-Za-z0-9+/=]{16,}\s+)+[A-Za-z0-9+/=]*\s*-----END [A-Z ]*PRIVATE KEY-----)re"},
  };
  return without(secrets, std::move(text));
}

std::string withoutKeys(std::string text) {
  static const Secret secrets[] = {
      // https://user:password@…
      {R"re((\b[A-Za-z][A-Za-z0-9+.-]*://)[^\s/@"'`;&|<>()]+@)re", R"(\1[redacted]@)"},
      {R"re((\bcurl\b[^;&|]*\s(?:-u|--user|--proxy-user)[\s=]\s*["']?)[^\s:"']+:[^\s"'`,;&|<>()]+)re"},
      {std::string(R"re((\b))re") + knownKey},
  };
  return withoutPrivateKeys(without(secrets, std::move(text)));
}

}  // namespace pelora

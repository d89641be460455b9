#include "remote/host/outgoing_text.h"

#include <re2/re2.h>

#include "base/text.h"

namespace pelora::remote {

namespace {

// API_TOKEN=…, "password": "two words", Authorization: Bearer …, and a name that is repeated before its value.
constexpr auto secretPattern =
    R"re((?i)(?:(?:[\w.-]*(?:token|secret|password|api[_-]?key|authorization)(?:[_-][\w-]*|key)?\\*["']?\s*[:=]+\s*)+)re"
    R"re((?:(?:bearer|basic|token)\s+)*(?:"(?:[^"\\\n]|\\.)*"?|'[^'\n]*'?|\\+"[^"\n]*"?|\S+)|(?:\bbearer\s+)+\S+))re";

constexpr auto pathPattern = R"re((?i)(?:[A-Z]:\\[^\s]+|/(?:home|users|private|etc|var|tmp)/[^\s]+))re";

std::string cleanOnce(std::string_view text, std::size_t longest) {
  static const RE2 path(pathPattern), secret(secretPattern);
  std::string clean(text);
  RE2::GlobalReplace(&clean, path, "[local path]");
  RE2::GlobalReplace(&clean, secret, "[redacted]");
  return text::trimmed(text::cutBytes(text::trim(clean), longest));
}

// A text that was shortened or cleaned can look like something else that has to go.
std::string clean(std::string_view text, std::size_t longest) {
  auto whole = text::repair(text);
  std::erase(whole, '\0');
  for (auto cleaner = cleanOnce(whole, longest); cleaner != whole; cleaner = cleanOnce(whole, longest)) {
    whole = std::move(cleaner);
  }
  return whole;
}

}  // namespace

std::string sanitiseRemoteRunOutput(std::string_view text) { return clean(text, 3500); }

std::string sanitiseRemoteAssistantOutput(std::string_view text) { return clean(text, 16000); }

std::string sanitiseRemoteFailure(std::string_view text) {
  return std::string(text::cutBytes(text::onOneLine(sanitiseRemoteAssistantOutput(text)), 240));
}

}  // namespace pelora::remote

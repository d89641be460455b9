#include "remote/host/outgoing_text.h"

#include <re2/re2.h>

#include "base/json_texts.h"
#include "base/known_keys.h"
#include "base/paths_in_text.h"
#include "base/text.h"

namespace pelora::remote {

namespace {

// API_TOKEN=…, "password": "two words", Authorization: Bearer …, and a name that is repeated before its value, which is
// the group. A blank line ends what a name stands for.
const auto secretPattern =
    std::string(R"re((?i)(?:(?:[\w.-]*(?:authorization|)re") + secretName +
    R"re()(?:[_-][\w-]*|key)?\\*["']?)re"
    R"re([ \t]*\n?[ \t]*[:=]+[ \t]*\n?[ \t]*)+)re"
    R"re((?:(?:bearer|basic|token)\s+)*("(?:[^"\\\n]|\\.)*"?|'[^'\n]*'?|\\+"[^"\n]*"?|\S+)|(?:\bbearer\s+)+\S+))re";

// What stands there in code that deals with a secret, rather than one: a call, a type, nothing.
constexpr auto codePattern =
    R"re((?:(?:await|new|null|nullptr|None|nil|undefined|true|false|string|str|String|any|self|this)\b[^\w=]*|)re"
    R"re([A-Za-z_.:]+\(.*|(?:process|os|self|this|req|request|config)\.[A-Za-z_.]+[;,)]*))re";

// --password hunter22
constexpr auto optionPattern =
    R"re((?i)((?:^|[\s"'`(])--?[\w-]*(?:token|secret|password|passphrase|api-?key)\s+)[^\s"'`]*\d[^\s"'`]*)re";

// "/api/users/1" is on no disk.
constexpr auto placePattern = R"re((?i)^(?:[A-Z]:|/(?:home|users|private|etc|var|tmp|root|mnt|media|volumes)/.))re";

std::string withoutPlaces(std::string_view text) {
  static const RE2 places(placePattern);
  return replacePaths(text, {}, [](std::string_view path) {
    bool isPlace = isInHome(path) || RE2::PartialMatch(path, places);
    return isPlace ? fmt::format("[local path]{}", path.substr(sizeOfName(path))) : std::string(path);
  });
}

std::string withoutNamedSecrets(const std::string& text) {
  static const RE2 secret(secretPattern), code(codePattern);
  std::string clean;
  std::size_t done = 0;
  re2::StringPiece found[2];
  while (secret.Match(text, done, text.size(), RE2::UNANCHORED, found, 2)) {
    auto start = std::size_t(found[0].data() - text.data()), end = start + found[0].size();
    bool isCode = found[1].data() && RE2::FullMatch(found[1], code);
    clean.append(text, done, (isCode ? end : start) - done);
    if (!isCode) clean += "[redacted]";
    done = end;
  }
  return clean.append(text, done);
}

// Whoever reads it sees that there was more.
std::string shortened(std::string_view text, std::size_t longest) {
  constexpr std::string_view more = "…";
  text = text::trim(text);
  if (text.size() <= longest) return std::string(text);
  return fmt::format("{}{}", text::trim(text::cutBytes(text, longest - more.size())), more);
}

std::string masked(std::string_view text) {
  static const RE2 option(optionPattern);
  auto clean = withoutNamedSecrets(withoutPlaces(text));
  RE2::GlobalReplace(&clean, option, "\\1[redacted]");
  return withoutKeys(std::move(clean));
}

// A text that was shortened or masked can look like something else that has to go.
std::string untilItStays(std::string text, const std::function<std::string(std::string_view text)>& change) {
  for (auto changed = change(text); changed != text; changed = change(text)) text = std::move(changed);
  return text;
}

std::string clean(std::string_view text, std::size_t longest) {
  auto whole = text::repair(text);
  std::erase(whole, '\0');
  return untilItStays(std::move(whole), [=](std::string_view text) { return shortened(masked(text), longest); });
}

// A text in JSON. Some are only known for secrets by the name of their member.
std::string cleanMember(const std::string& name, const std::string& text) {
  auto asSetting = name + "=x";
  if (!text.empty() && withoutNamedSecrets(asSetting) != asSetting) return "[redacted]";
  return untilItStays(text, masked);
}

}  // namespace

std::string sanitiseRemoteRunOutput(std::string_view text) { return clean(text, 3500); }

std::string sanitiseRemoteAssistantOutput(std::string_view text) {
  constexpr std::size_t longest = 16000;
  auto json = json::changeTexts(text::trim(text), cleanMember);
  return json && json->size() <= longest ? *json : clean(text, longest);
}

std::string sanitiseRemoteFailure(std::string_view text) {
  return shortened(text::onOneLine(sanitiseRemoteAssistantOutput(text)), 240);
}

}  // namespace pelora::remote

#include "runtime/protocol/display_text.h"

#include <re2/re2.h>

#include "base/files.h"
#include "base/json.h"
#include "base/known_keys.h"
#include "base/paths_in_text.h"
#include "base/text.h"

namespace pelora::runtime {

namespace {

constexpr std::string_view elsewhere = "local path";

// Replaces what the pattern's one group holds, wherever it matches.
template <class Replace>
std::string replaceEach(std::string text, const RE2& pattern, Replace replace) {
  std::string replaced;
  std::size_t done = 0;
  re2::StringPiece found[2];
  while (pattern.Match(text, done, text.size(), RE2::UNANCHORED, found, 2)) {
    auto start = std::size_t(found[1].data() - text.data());
    replaced.append(text, done, start - done);
    replaced += replace({found[1].data(), found[1].size()});
    done = start + found[1].size();
  }
  if (done == 0) return text;
  return replaced.append(text, done);
}

// The shell runs what stands in quotes, too, and whoever allows a command has to see it.
bool runsSomething(std::string_view value) {
  return value.find("$(") != std::string_view::npos || value.find('`') != std::string_view::npos;
}

// Without quotes it ends where another command could begin.
const std::string plain = R"re([^\s"'`,;&|<>()]+)re";

std::string redactSecrets(std::string text) {
  const std::string value = R"re((?:\\?"[^"]*"|'[^']*'|)re" + plain + ")";
  struct Secret {
    RE2 pattern;
    std::string_view shown = "[redacted]";
  };
  static const Secret named[] = {
      // Authorization: Basic …
      {R"re((?i)authorization["'\\]*\s*[:=]\s*((?:(?:basic|bearer|digest|token)\s+)?)re" + value + ")"},
      {R"re((?i)\bbearer\s+([\w.~+/=-]{4,}))re"},
      {R"re((?i)--?[\w-]*(?:api-?key|token|secret|password|passphrase)\s+()re" + value + ")"},
      // password: …, AWS_SECRET_ACCESS_KEY=…, "apiKey": "…"
      {std::string("(?i)") + secretName + R"re((["'\\]*\s*[:=]\s*)re" + value + ")", "=[redacted]"},
  };
  text = withoutKeys(std::move(text));
  for (const auto& [pattern, shown] : named) {
    text = replaceEach(std::move(text), pattern,
                       [&shown = shown](std::string_view found) { return runsSomething(found) ? found : shown; });
  }
  return text;
}

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Whether a word is a secret itself, rather than code that deals with one: "form", "str", "newToken". It stands within
// a longer text, behind a name such as "password".
bool isSecretLiteral(std::string_view word) {
  static const RE2 known(std::string("^") + knownKey);
  if (RE2::PartialMatch({word.data(), word.size()}, known)) return true;
  auto digits = std::count_if(word.begin(), word.end(), isDigit);
  bool isMixed = digits > 0 && std::any_of(word.begin(), word.end(), isLetter);
  const char *start = word.data(), *end = start + word.size();
  bool isQuoted =
      std::string_view("\"'`").find(start[-1]) != std::string_view::npos && (*end == start[-1] || *end == '\\');
  bool isSetting = start[-1] == '=' && start[-2] >= 'A' && start[-2] <= 'Z';  // AWS_SECRET_ACCESS_KEY=…
  if (isQuoted || isSetting) return isMixed && word.size() >= 6;
  bool goesOn = *end != '\0' && std::string_view("([.").find(*end) != std::string_view::npos;
  return isMixed && word.size() >= 16 && digits >= 3 && !goesOn;
}

std::string redactLiterals(std::string text) {
  const std::string word = R"re(([^\s"'`,;&|<>()\\]+))re";
  static const RE2 patterns[] = {
      {std::string("(?i)(?:authorization|") + secretName +
       R"re()["'\\]*\s*[:=]\s*(?:["'`\\]*(?:basic|bearer|digest|token)\s)?["'`\\]*)re" + word},
      {R"re((?i)\bbearer\s+)re" + word},
      {R"re((?i)--?[\w-]*(?:api-?key|token|secret|password|passphrase)\s+["'`]?)re" + word},
  };
  static const RE2 known(std::string(R"re(\b()re") + knownKey + ")");
  static const RE2 login(R"re(://[^\s/:@"'`<>]*:([^\s/@"'`<>]+)@)re");
  auto hide = [](std::string_view found) { return isSecretLiteral(found) ? "[redacted]" : found; };
  for (const auto& pattern : patterns) text = replaceEach(std::move(text), pattern, hide);
  text = replaceEach(withoutPrivateKeys(std::move(text)), known, [](std::string_view key) {
    bool isName = std::none_of(key.begin(), key.end(), [](char c) { return isDigit(c) || (c >= 'A' && c <= 'Z'); });
    return isName ? key : "[redacted]";  // "sk-your-key-goes-here"
  });
  return replaceEach(std::move(text), login, [](std::string_view password) {
    bool isExample = password.find('$') != password.npos || std::none_of(password.begin(), password.end(), isDigit);
    return isExample ? password : "[redacted]";
  });
}

// Code is full of paths that are on no disk, such as "/users" or "/api/users/1".
bool namesPlace(std::string_view path) {
  if (!path.starts_with('/')) return true;
  constexpr std::string_view folders[] = {"Applications", "Library", "Users", "Volumes", "etc", "home", "media", "mnt",
                                          "opt",          "private", "root",  "srv",     "tmp", "usr",  "var"};
  auto end = path.find('/', 1);
  if (end == path.npos) return false;  // and a folder right there tells nothing of this machine
  std::error_code unreadable;
  return text::isOneOf(path.substr(1, end - 1), folders) || fs::exists(path.substr(0, end), unreadable);
}

bool startsWithDrive(std::string_view path) { return path.size() > 1 && path[1] == ':'; }

}  // namespace

std::string withoutSecrets(std::string_view text) { return redactSecrets(std::string(text)); }

std::string sanitizeAsked(std::string_view text) {
  constexpr std::size_t longest = 64 << 10, longestInJSON = 200'000;  // for which an event has room
  auto clean = redactSecrets(text::trimmed(text));
  std::erase(clean, '\0');
  auto shown = text::cutBytes(clean, longest);
  // Some characters take six times their length there.
  if (json::encode(shown).size() > longestInJSON) shown = text::cutBytes(clean, longestInJSON / 6);
  if (shown.size() == clean.size()) return clean;
  return fmt::format("(Only the first {} of {} bytes are shown here.)\n{}", shown.size(), clean.size(), shown);
}

std::string sanitizeToolDetail(std::string_view detail) {
  constexpr std::size_t longest = 8000;
  auto clean = sanitizeTextValueForWorkspace(text::trim(detail), {});
  auto shown = text::cutBytes(clean, longest);
  return shown.size() == clean.size() ? clean : fmt::format("{}...", shown);
}

std::string sanitizeTextValueForWorkspace(std::string_view text, const std::vector<std::string>& roots) {
  return replacePaths(redactSecrets(std::string(text)), roots, [&](std::string_view path) {
    auto shown = repositoryPathDisplay(path, roots);
    return shown.starts_with(elsewhere) && !namesPlace(path) ? std::string(path) : shown;
  });
}

std::string sanitizeAnswer(std::string_view text, const std::vector<std::string>& roots) {
  return replacePaths(redactLiterals(std::string(text)), roots, [&](std::string_view path) {
    auto shown = repositoryPathDisplay(path, roots);
    return shown.starts_with(elsewhere) && !isInHome(path) ? std::string(path) : shown;
  });
}

std::string approvalWorkingDirectory(std::string_view path) {
  auto folder = text::withSlashes(path);
  std::string_view rest = text::trim(folder);
  if (rest.empty()) return {};
  while (rest.ends_with('/')) rest.remove_suffix(1);
  rest.remove_prefix(rest.rfind('/') + 1);
  constexpr std::string_view workspace = "Managed workspace";
  if (rest.empty() || rest == ".") return std::string(workspace);
  return fmt::format("{} / {}", workspace, withoutSecrets(rest));
}

std::string safeRepositoryRelativePath(std::string_view root, std::string_view path) {
  auto above = text::withSlashes(root), below = text::withSlashes(path);
  for (auto* one : {&above, &below}) {
    if (one->ends_with('/')) one->pop_back();
  }
  bool contains = startsWithDrive(above)
                      ? text::sameIgnoringCase(above, std::string_view(below).substr(0, above.size()))
                      : below.starts_with(above);
  if (above.empty() || !contains) return {};
  auto rest = std::string_view(below).substr(above.size());
  if (rest.empty()) return ".";
  if (!rest.starts_with('/')) return {};
  rest.remove_prefix(1);
  for (auto part : text::split(rest, "/")) {
    if (part.empty() || part == "." || part == "..") return {};
  }
  return std::string(rest);
}

std::string repositoryPathDisplay(std::string_view path, const std::vector<std::string>& roots) {
  auto end = sizeOfName(path);
  std::string shown;
  for (const auto& root : roots) {
    shown = safeRepositoryRelativePath(text::trim(root), path.substr(0, end));
    if (!shown.empty()) break;
  }
  if (shown.empty()) shown = elsewhere;
  return shown.append(path.substr(end));
}

}  // namespace pelora::runtime

#include "agents/adapters/agent_text_cleaner.h"

#include <re2/re2.h>

#include "base/json_texts.h"
#include "base/known_keys.h"
#include "base/paths_in_text.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t mostHeld = 4096, longestJSON = 1 << 20;

std::string cleanAnswer(std::string text, const std::vector<std::string>& roots) {
  std::erase(text, '\0');
  // Most pieces of an answer are a word or two, without anything that a path or a secret needs.
  constexpr std::size_t shortestKey = 16;
  if (text.size() < shortestKey && text.find_first_of("/\\:=-") == text.npos && text.find("earer") == text.npos &&
      text.find("EARER") == text.npos) {
    return text;
  }
  return runtime::sanitizeAnswer(text, roots);
}

// Some texts are only known for secrets by the name of their member.
std::string cleanMember(const std::string& name, const std::string& text, const std::vector<std::string>& roots) {
  auto start = name + ": \"";
  auto clean = cleanAnswer(start + text + '"', roots);
  bool isWhole = clean.starts_with(start) && clean.size() > start.size() && clean.ends_with('"');
  return isWhole ? clean.substr(start.size(), clean.size() - start.size() - 1) : cleanAnswer(text, roots);
}

// JSON is cleaned text by text, so that it stays JSON.
std::string cleanWhole(std::string text, const std::vector<std::string>& roots) {
  auto changed = json::changeTexts(
      text, [&](const std::string& member, const std::string& part) { return cleanMember(member, part, roots); });
  return changed ? std::move(*changed) : cleanAnswer(std::move(text), roots);
}

// Where at the end of a text a path, a secret or an address with a password may have begun.
std::size_t unfinishedAt(const std::string& text, const std::vector<std::string>& roots) {
  static const RE2 unfinished(
      std::string("(") + knownKeyStart + ")$|" +
      R"re((?i)\b([a-z]:(?:[\\/][^\s"'`<>]*)?)$|)re"
      R"re((://[^\s/]*|\b(?:api|access|private)[_-]?)$|)re"
      R"re(([\w-]*(?:key|token|secret|password|passphrase|authorization|bearer)["'\\]*\s*(?:[:=]\s*)?)re"
      R"re((?:(?:basic|bearer|digest|token)\s+)?(?:\\?"[^"]*|'[^']*|`[^`]*|[^\s"'`,;&|<>()]*))$)re");
  auto end = unfinishedPath(text, roots);
  re2::StringPiece found[5];
  if (!unfinished.Match(text, 0, text.size(), RE2::UNANCHORED, found, 5)) return end;
  for (int i = 1; i < 5; ++i) {
    if (found[i].data()) end = std::min(end, std::size_t(found[i].data() - text.data()));
  }
  return end;
}

}  // namespace

std::string sanitizeText(std::string_view text, const TextLimit& limit) {
  auto clean = runtime::sanitizeTextValueForWorkspace(text, {});
  std::erase(clean, '\0');
  return text::trimmed(text::cutCharacters(text::cutBytes(text::trim(clean), limit.bytes), limit.characters));
}

std::string sanitizeTextForWorkspace(std::string_view text, const runtime::ExecutionRequest& request) {
  std::string answer(text);
  return text::trimmed(request.isStructured() ? answer : cleanWhole(std::move(answer), {request.workingDirectory}));
}

Error sanitizeError(const Error& error, const TextLimit& limit, std::string_view otherwise) {
  return Error(firstNonBlank({sanitizeText(error.text(), limit), otherwise}), error.kind());
}

bool isAboutBalance(std::string_view refusal) {
  return text::lower(refusal).find("credit balance") != std::string::npos;
}

std::string firstNonBlank(std::initializer_list<std::string_view> texts) {
  for (auto text : texts) {
    if (auto trimmed = text::trim(text); !trimmed.empty()) return std::string(trimmed);
  }
  return {};
}

StreamedAnswer::StreamedAnswer(const runtime::ExecutionRequest& request)
    : roots_{request.workingDirectory},
      isForProgram_(request.isStructured()),
      isJSON_(request.response.format == "json") {}

std::string StreamedAnswer::add(std::string_view piece) {
  if (isForProgram_) return std::string(piece);
  if (isJSON_ && held_.append(piece).size() < longestJSON) return {};
  if (isJSON_) return rest();
  auto text = before_ + std::exchange(held_, {}).append(piece);
  auto end = text.size() > mostHeld ? text.size() : std::max(unfinishedAt(text, roots_), before_.size());
  held_ = text.substr(end);
  return clean(std::string_view(text).substr(before_.size(), end - before_.size()));
}

std::string StreamedAnswer::rest() {
  auto held = std::exchange(held_, {});
  return isJSON_ ? cleanWhole(std::move(held), roots_) : clean(held);
}

std::string StreamedAnswer::clean(std::string_view text) {
  if (text.empty()) return {};
  auto clean = cleanAnswer(before_ + std::string(text), roots_).substr(before_.size());
  bool pathMayFollow = beforePaths.find(text.back()) != beforePaths.npos;
  bool isInWord = text.back() == '_' || std::isalnum(static_cast<unsigned char>(text.back()));
  before_ = pathMayFollow ? std::string(1, text.back()) : isInWord ? "xx" : ")";  // one letter could be a drive's
  return clean;
}

}  // namespace pelora::agents

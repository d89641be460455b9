#include "agents/access/shell_state.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text.h"

namespace pelora::agents {

using re2::RE2;

// One that has led outside, or to keys, does so from then on: a loop has several values.
void ShellState::assign(const std::string& variable) {
  auto end = variable.find('=');
  if (end == std::string::npos) return;
  auto given = expanded(variable.substr(end + 1));
  auto& known = variables[variable.substr(0, end)];
  if (!known.empty() && (leadsOutside({known}) || looksSecret(known))) return;
  known = leadsOutside({given}) ? placeOf({given}) : given;
}

std::string ShellState::expanded(std::string text) const {
  static const RE2 given(R"re((?s)(.*?)(\$(\w+|[!@])|\$\{([\w@]+)[^{}]*\}|(\{\})))re");
  for (const auto& [script, names] : scripts) text = text::replaceAll(std::move(text), script, names);
  std::string result, before, whole, name, inBraces, mark;
  re2::StringPiece rest(text);
  for (int parts = 0; parts < 20 && result.size() < 2000; ++parts) {
    if (!RE2::Consume(&rest, given, &before, &whole, &name, &inBraces, &mark)) break;
    name += inBraces + mark;
    auto known = variables.find(std::isdigit(name[0]) ? "@" : name);
    result += before + (known == variables.end() ? whole : known->second);
  }
  return result + std::string(rest);
}

std::string ShellState::placeOf(const ShellWord& word) const {
  auto place = expanded(word.text);
  const auto& folder = variables.at("PWD");
  bool isAbsolute = place.find_first_of("/~$`") == 0;
  return isAbsolute || folder.empty() ? place : fmt::format("{}/{}", folder, place);
}

bool ShellState::leadsOutside(const ShellWord& word, PathUse use) const {
  auto place = placeOf(word);
  return place.find_first_of("$`") == 0 || !liesInside(place, worktree, use);
}

bool ShellState::isSecret(const ShellWord& place, bool isWhole) const {
  auto full = placeOf(place);
  bool isPattern = full.find('*') != std::string::npos;
  return looksForSecrets(leadsOutside(place) ? full : expanded(place.text)) ||
         ((isWhole || isPattern) && holdsSecrets(full));
}

}  // namespace pelora::agents

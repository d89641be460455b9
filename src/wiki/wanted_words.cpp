#include "wiki/wanted_words.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestQuery = 300;  // characters
constexpr std::size_t mostWords = 16;

std::vector<std::string> partsOf(std::string_view query) {
  static const RE2 hasWord(R"([\pL\pN])");
  std::vector<std::string> parts;
  auto add = [&](std::string_view part) {
    if (parts.size() < mostWords && RE2::PartialMatch(part, hasWord)) parts.push_back(text::lower(part));
  };
  bool isPhrase = false;
  for (auto part : text::split(query, "\"")) {
    if (isPhrase) add(part);
    while (!isPhrase && !part.empty()) {
      auto end = std::min(part.find_first_of(" \t\r\n"), part.size());
      add(part.substr(0, end));
      part.remove_prefix(std::min(end + 1, part.size()));
    }
    isPhrase = !isPhrase;
  }
  return parts;
}

// The index keeps words without their endings, and takes off what looks like one from a beginning too: it looks for
// "deploi" where "deploy" was typed, and in vain for "meeti", as it has "meet". So these are words that may become of
// it.
std::string formsOf(std::string_view beginning) {
  static constexpr std::string_view endings[] = {"ing",  "ation", "ment",    "ed",      "ly",      "ness", "ance",
                                                 "ous",  "ful",   "ity",     "ion",     "ive",     "ism",  "ator",
                                                 "ence", "ility", "ability", "ibility", "ational", "ative"};
  auto forms = fmt::format("\"{0}\"* OR \"{0}ing\"", beginning);
  auto addBeginning = [&](std::string_view other) { forms += fmt::format(" OR \"{}\"*", other); };
  // Neither of these loses its end: "deploye", "flamin".
  if (beginning.ends_with("y") || beginning.ends_with("ys")) addBeginning(std::string(beginning) + 'e');
  if (beginning.ends_with("ing") && beginning.size() > 5) addBeginning(beginning.substr(0, beginning.size() - 1));
  for (auto ending : endings) {
    for (std::size_t typed = 1; typed < ending.size(); ++typed) {
      if (beginning.ends_with(ending.substr(0, typed))) {
        forms += fmt::format(" OR \"{}{}\"", beginning, ending.substr(typed));
      }
    }
  }
  return forms;
}

}  // namespace

WantedWords wantedBy(std::string_view query) {
  query = text::trim(text::cutCharacters(query, longestQuery));
  WantedWords wanted{.isTyped = query.ends_with('*')};
  query = query.substr(0, query.find_last_not_of('*') + 1);
  auto parts = partsOf(query);
  for (auto part = parts.begin(); part != parts.end(); ++part) {
    bool comesAgain = std::find(part + 1, parts.end(), *part) != parts.end();
    if (!comesAgain) wanted.words.push_back({.whole = '"' + *part + '"'});
  }
  // Agents leave words unfinished as well.
  static const RE2 mayGoOn(R"([\pL\pN]{3}$)");
  bool goesOn = !parts.empty() && (wanted.isTyped || RE2::PartialMatch(query, mayGoOn));
  if (goesOn) wanted.words.back().longer = '(' + formsOf(parts.back()) + ')';
  return wanted;
}

}  // namespace pelora::wiki

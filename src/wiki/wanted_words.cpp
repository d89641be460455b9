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
  static constexpr std::string_view endings[] = {"ing",  "ation", "ment", "ed",      "ly",      "ness",
                                                 "ance", "ous",   "ful",  "ity",     "ion",     "ive",
                                                 "ism",  "ator",  "ence", "ability", "ibility", "ational"};
  auto forms = fmt::format("\"{}\"*", beginning);
  bool changes = beginning.ends_with("y") || beginning.ends_with("ys");
  if (changes) forms += fmt::format(" OR \"{}e\"*", beginning);  // which leaves the y as it is
  for (std::size_t typed = 0; typed < beginning.size(); ++typed) {
    for (auto ending : endings) {
      if (typed >= ending.size() || !beginning.ends_with(ending.substr(0, typed))) continue;
      forms += fmt::format(" OR \"{}{}\"", beginning, ending.substr(typed));
      break;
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

#include "wiki/wanted_words.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestQuery = 2'000;  // characters
constexpr std::size_t mostWords = 200;
constexpr std::size_t longestWord = 300;  // characters; the index looks where each part of an address or sentence is

// English, German and French, but not "comment" and "hat", which English pages are about. The index knows the endings
// of English words.
constexpr std::string_view stopWords[] = {
    "a",       "an",      "and",      "are",    "as",     "at",      "be",    "been",   "by",      "can",    "could",
    "did",     "do",      "does",     "for",    "from",   "had",     "has",   "have",   "how",     "i",      "if",
    "in",      "is",      "it",       "its",    "me",     "my",      "of",    "on",     "or",      "our",    "shall",
    "should",  "so",      "that",     "the",    "their",  "there",   "these", "they",   "this",    "those",  "to",
    "was",     "we",      "were",     "what",   "when",   "where",   "which", "who",    "whom",    "whose",  "why",
    "will",    "with",    "would",    "you",    "your",   "auf",     "bei",   "bis",    "das",     "dem",    "den",
    "der",     "des",     "die",      "ein",    "eine",   "einem",   "einen", "einer",  "es",      "für",    "gibt",
    "haben",   "ich",     "im",       "ist",    "kann",   "mit",     "muss",  "oder",   "sich",    "sie",    "sind",
    "um",      "und",     "uns",      "unser",  "unsere", "unseren", "von",   "wann",   "warum",   "welche", "welchen",
    "welcher", "welches", "wer",      "werden", "wie",    "wir",     "wird",  "wo",     "zu",      "zum",    "zur",
    "au",      "aux",     "avec",     "ce",     "ces",    "cette",   "dans",  "de",     "du",      "elle",   "en",
    "est",     "est-ce",  "et",       "faire",  "fait",   "faut",    "il",    "ils",    "je",      "la",     "le",
    "les",     "leur",    "mon",      "ne",     "nos",    "notre",   "nous",  "ou",     "où",      "par",    "pas",
    "peut",    "pour",    "pourquoi", "qu",     "quand",  "que",     "quel",  "quelle", "quelles", "quels",  "qui",
    "quoi",    "sans",    "se",       "ses",    "si",     "son",     "sont",  "sur",    "un",      "une",    "vos",
    "votre",   "vous",    "d",        "j",      "l",      "m",       "n",     "s",      "t"};

std::vector<std::string> wordsAndPhrases(std::string_view query) {
  static const RE2 hasWord(R"([\pL\pN])");
  std::vector<std::string> parts;
  auto add = [&](std::string_view part) {
    part = text::cutCharacters(part, longestWord);
    part = part.substr(0, part.find_last_not_of(".,:;!?") + 1);
    if (parts.size() < mostWords && RE2::PartialMatch(part, hasWord)) parts.emplace_back(part);
  };
  bool isPhrase = false;
  for (auto part : text::split(query, "\"")) {
    if (isPhrase) add(part);
    while (!isPhrase && !part.empty()) {
      auto end = std::min(part.find(' '), part.size());
      add(part.substr(0, end));
      part.remove_prefix(std::min(end + 1, part.size()));
    }
    isPhrase = !isPhrase;
  }
  return parts;
}

// Where words have no blanks between them, each character is a term of its own.
int termsOf(std::string_view word) {
  auto begins = [](char c) { return c == ' ' || static_cast<unsigned char>(c) >= 0xE0; };
  return 1 + int(std::count_if(word.begin(), word.end(), begins));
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

std::string withUmlauts(std::string text) {
  static const RE2 ae("ae"), oe("oe"), ue("(^|[^aeq])ue");  // "blaue", "neue" and "queue" have none
  RE2::GlobalReplace(&text, ae, "ä");
  RE2::GlobalReplace(&text, oe, "ö");
  RE2::GlobalReplace(&text, ue, "\\1ü");
  return text;
}

std::string withBlanks(std::string joined) {
  static const RE2 joint(R"(([\pL\pN]\pM*)[-–/,;:+&'’]+(\pL))"), asian(R"([\p{Han}\p{Katakana}\p{Hiragana}])"),
      han(R"(\p{Han})"), katakana(R"([\p{Katakana}ーﾞﾟ\x{3099}\x{309A}])"), hiragana(R"(\p{Hiragana})");
  while (RE2::GlobalReplace(&joined, joint, "\\1 \\2") > 0) continue;  // "a-b-c" has a letter between two
  if (!RE2::PartialMatch(joined, asian)) return joined;
  std::string apart, last;
  for (std::string_view text = joined; !text.empty();) {
    auto next = text::toText(text::takeCharacter(text));
    const bool isHan = RE2::FullMatch(next, han), wasHan = RE2::FullMatch(last, han);
    if (RE2::FullMatch(next, hiragana)) next = " ";
    if (isHan && wasHan && !apart.ends_with(' ' + last)) apart += ' ' + last;
    if (isHan != wasHan || RE2::FullMatch(next, katakana) != RE2::FullMatch(last, katakana)) apart += ' ';
    apart += last = next;
  }
  return apart;
}

std::string otherSpellings(const WantedWord& word) {
  static const RE2 letters(R"re("(\pL{3,})")re"), hyphenated(R"re("\pL[\pL\pN]*(?:-[\pL\pN]+)+")re"),
      code(R"re("(\pL+)(\d+)")re"), version(R"re("(v?)(\d[\d.]*)")re");
  constexpr std::size_t longestSpelled = 50;  // bytes
  std::string written, sign;
  if (word.terms > 1 || word.whole.size() > longestSpelled) return {};
  if (RE2::FullMatch(word.whole, version, &sign, &written)) {
    return fmt::format("\"{}{}\"", sign.empty() ? "v" : "", written);
  }
  if (RE2::FullMatch(word.whole, code, &sign, &written)) return fmt::format("\"{} {}\"", sign, written);
  if (RE2::FullMatch(word.whole, hyphenated)) return text::replaceAll(word.whole, "-", "");
  if (!RE2::FullMatch(word.whole, letters, &written)) return {};
  std::vector<std::string> spellings;
  std::string_view rest = written;
  while (text::takeCharacter(rest), !rest.empty()) {
    spellings.push_back(fmt::format("\"{} {}\"", written.substr(0, written.size() - rest.size()), rest));
  }
  return '(' + text::join(spellings, " OR ") + ')';
}

std::string otherEndings(const WantedWord& word) {
  static const RE2 letters(R"re("(\pL{6,})")re");
  std::string written;
  if (word.terms > 1 || !RE2::FullMatch(word.whole, letters, &written)) return {};
  return fmt::format("\"{}\"*",
                     text::cutBytes(written, std::max(text::cutCharacters(written, 5).size(), written.size() * 3 / 4)));
}

std::vector<std::string> oneSlipFrom(const WantedWord& word) {
  static const RE2 letters(R"re("(\pL+)")re");
  static constexpr std::pair<char32_t, char32_t> alphabets[] = {
      {U'a', U'z'}, {U'α', U'ω'}, {U'а', U'я'}, {U'א', U'ת'}, {U'ا', U'ي'}};
  std::string written;
  if (word.terms > 1 || !RE2::FullMatch(word.whole, letters, &written)) return {};
  std::u32string typed;
  for (std::string_view rest = written; !rest.empty();) typed += text::takeCharacter(rest);
  if (typed.size() < 5 || typed.size() > 30) return {};  // "man" isn't "many", and "KXRS" is somebody else's
  auto alphabet = std::ranges::find_if(alphabets, [&](auto& each) { return std::ranges::min(typed) <= each.second; });
  if (alphabet == std::end(alphabets)) return {};
  std::vector<std::string> others;
  auto add = [&](std::u32string_view other) {
    auto& text = others.emplace_back("\"");
    for (auto letter : other) text::append(text, letter);
    text += '"';
  };
  for (std::size_t at = 1; at <= typed.size(); ++at) {  // hardly anybody mistypes the first letter
    const auto before = typed.substr(0, at), after = typed.substr(at);
    if (after.size() > 1) add(before + after[1] + after[0] + after.substr(2));
    if (!after.empty()) add(before + after.substr(1));
    for (auto letter = alphabet->first; letter <= alphabet->second; ++letter) {
      add(before + letter + after);
      if (!after.empty()) add(before + letter + after.substr(1));
    }
  }
  return others;
}

WantedWords wantedBy(std::string_view query) {
  constexpr std::string_view null("\0", 1);  // where texts end for SQLite
  auto text = text::onOneLine(text::replaceAll(std::string(text::cutCharacters(query, longestQuery)), null, " "));
  query = text;
  WantedWords wanted{.isTyped = query.ends_with('*')};
  query = query.substr(0, query.find_last_not_of('*') + 1);
  const auto written = wordsAndPhrases(query);
  wanted.title = fmt::format("^ \"{} {}\"", text::lower(text::join(written, " ")), titleEnd);
  if (written.empty()) return wanted;

  static const RE2 name(R"(.+\p{Lu}.*)"), unfinished(R"([\pL\pN]{3}$)");
  const bool mayGoOn = wanted.isTyped || RE2::PartialMatch(query, unfinished);  // agents leave words unfinished as well
  for (const auto& word : written) {
    const bool isLast = &word == &written.back();
    const auto plain = text::lower(word), whole = '"' + plain + '"';
    const bool isName = RE2::FullMatch(word, name), goesOn = isLast && mayGoOn && (wanted.isTyped || !isName);
    const bool isSmall = !isName && !(isLast && wanted.isTyped) && text::isOneOf(plain, stopWords);  // "MIT", "is[sue]"
    std::erase_if(wanted.words, [&](const WantedWord& other) { return other.whole == whole; });
    wanted.words.push_back({.whole = whole,
                            .longer = goesOn ? '(' + formsOf(plain) + ')' : "",
                            .isStopWord = isSmall,
                            .terms = termsOf(plain),
                            .isName = isName});
  }
  return wanted;
}

}  // namespace pelora::wiki

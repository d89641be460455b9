#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::wiki {

// A word or phrase that somebody searches for, as the full-text index takes it.
struct WantedWord {
  std::string whole;
  std::string longer;       // any word that begins like this one; empty where it can't go on
  bool isStopWord = false;  // one that questions are full of: "who", "is", "the"
  int terms = 1;            // that the index has to put together, about
  bool isName = false;      // "ABCD" or "fooBar"; another one is somebody else's
};

struct WantedWords {
  std::vector<WantedWord> words;  // distinct
  bool isTyped = false;           // the last one, right now
  std::string title;              // finds titles that have just these words, in this order
};

// Stands behind each title in its index, as a word that nobody types: so a whole title can be asked for.
inline constexpr std::string_view titleEnd = "\uE000";

// "münchen" of "muenchen", as people write it whose keyboards have no umlauts; else the same.
std::string withUmlauts(std::string text);

// Words that are written as one, apart: "WLAN Passwort" of "WLAN-Passwort", "l imprimante" of "l'imprimante". In
// Chinese and Japanese, "会議 議室 予約" of "会議室は予約できますか", most are two Chinese characters or a row of
// katakana, and hiragana stand between them.
std::string withBlanks(std::string joined);

// As others may have written a word that nobody has written like this: "Wi-Fi" for "wifi" and "KX-200" for "kx200",
// both also the other way round, "v2.4.1" for "2.4.1". Empty where there is no other way.
std::string otherSpellings(const WantedWord& word);

// Words that begin as this one does without its ending. Empty where it has none.
std::string otherEndings(const WantedWord& word);

// All that may be meant by a word with one slip of the keys: a letter too many, too few or another, or two that have
// changed places, but with the same first one. None for numbers and short words.
std::vector<std::string> oneSlipFrom(const WantedWord& word);

// Quotes keep a phrase together, and a "*" at the end tells that the last word is being typed. Everything else is just
// text.
WantedWords wantedBy(std::string_view query);

}  // namespace pelora::wiki

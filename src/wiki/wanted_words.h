#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::wiki {

// A word or phrase that somebody searches for, as the full-text index takes it.
struct WantedWord {
  std::string whole;
  std::string longer;  // any word that begins like this one; empty where it can't go on
};

struct WantedWords {
  std::vector<WantedWord> words;  // distinct
  bool isTyped = false;           // the last one, right now
};

// Quotes keep a phrase together, and a "*" at the end tells that the last word is being typed. Everything else is just
// text.
WantedWords wantedBy(std::string_view query);

}  // namespace pelora::wiki

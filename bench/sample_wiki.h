#pragma once

#include <algorithm>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace pelora::bench {

// Texts with the statistics of a company's wiki: few words are everywhere, most are rare, and a
// document has from one line to many pages. The same number always gives the same text.
class SampleWiki {
 public:
  SampleWiki() {
    std::mt19937 random(1);
    for (auto word : {"the", "of",  "and",  "to",   "in",   "is",  "for", "on",   "that", "with", "we",   "it",
                      "as",  "be",  "are",  "this", "by",   "a",   "at",  "from", "or",   "an",   "will", "our",
                      "not", "can", "when", "all",  "have", "has", "if",  "was",  "new",  "you",  "which"})
      words_.push_back(word);
    while (words_.size() < 60'000) words_.push_back(makeWord(random));
    double sum = 0;
    for (std::size_t rank = 0; rank < words_.size(); ++rank) shares_.push_back(sum += 1.0 / double(rank + 3));
  }

  std::string title(int document) const {
    std::mt19937 random(unsigned(document) * 2 + 1);
    return words(random, 2 + int(random() % 6));
  }

  std::string text(int document) const {
    std::mt19937 random(unsigned(document) * 2 + 2);
    std::lognormal_distribution<double> length(5.5, 1.0);  // in words; half of them have fewer than 245
    return words(random, std::clamp(int(length(random)), 5, 20'000));
  }

  // The text as the editor stores it: a paragraph for each line.
  static std::string bodyOf(std::string_view text) {
    std::string body = R"({"type":"doc","content":[)";
    for (std::size_t start = 0; start < text.size();) {
      auto end = std::min(text.find('\n', start), text.size());
      if (start > 0) body += ',';
      body += R"({"type":"paragraph","content":[{"type":"text","text":")";
      body += text.substr(start, end - start);
      body += R"("}]})";
      start = end + 1;
    }
    return body + "]}";
  }

  // Common ones have low numbers.
  const std::string& word(std::size_t rank) const { return words_[rank]; }

 private:
  static std::string makeWord(std::mt19937& random) {
    static constexpr std::string_view starts[] = {"b", "br", "c", "ch", "d",  "f", "g",  "gr", "h",  "l",
                                                  "m", "n",  "p", "pr", "qu", "r", "st", "t",  "tr", "v"};
    static constexpr std::string_view vowels[] = {"a", "e", "i", "o", "u", "ai", "ea", "ou"};
    static constexpr std::string_view ends[] = {"", "n", "r", "l", "s", "t", "nd", "ck"};
    static constexpr std::string_view endings[] = {"", "", "", "s", "ed", "ing", "er", "tion", "ly", "ment"};
    std::string word;
    for (auto syllables = 1 + random() % 3; syllables > 0; --syllables) {
      word += starts[random() % std::size(starts)];
      word += vowels[random() % std::size(vowels)];
      word += ends[random() % std::size(ends)];
    }
    return word.append(endings[random() % std::size(endings)]);
  }

  std::string words(std::mt19937& random, int length) const {
    std::uniform_real_distribution<double> share(0, shares_.back());
    std::string result;
    for (int i = 1; i <= length; ++i) {
      auto at = std::lower_bound(shares_.begin(), shares_.end(), share(random)) - shares_.begin();
      result += words_[std::size_t(at)];
      result += i == length ? "." : i % 60 == 0 ? ".\n" : i % 12 == 0 ? ". " : " ";
    }
    return result;
  }

  std::vector<std::string> words_;
  std::vector<double> shares_;  // running sums, for drawing a word by its share
};

}  // namespace pelora::bench

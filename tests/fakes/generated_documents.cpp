/*
 * Makes up documents from nothing but their number, which seeds the Dice. Each part of a document
 * takes the next rolls, so an added, dropped or moved roll changes all that follows it. The text
 * is built straight into the JSON without escaping, which works because words have only the
 * letters a to z.
 */
#include "fakes/cloud_documents.h"

namespace pelora::fakes {

namespace {

// Numbers without a pattern, the same on every machine.
class Dice {
 public:
  explicit Dice(std::uint64_t seed) : state_(seed) {}

  std::uint64_t roll() {
    auto value = state_ += 0x9E3779B97F4A7C15;
    value = (value ^ (value >> 30)) * 0xBF58476D1CE4E5B9;
    value = (value ^ (value >> 27)) * 0x94D049BB133111EB;
    return value ^ (value >> 31);
  }
  std::uint64_t below(std::uint64_t limit) { return roll() % limit; }

 private:
  std::uint64_t state_;
};

// The n-th most frequent word comes about 1/n as often as the first, as in any language.
void addWord(std::string& text, Dice& dice) {
  static constexpr std::string_view syllables[] = {"ba", "den", "fi",  "go", "hal", "ke", "lor", "mi",
                                                   "na", "per", "qui", "ro", "sta", "tu", "ven", "zo"};
  // Each power of two from 1 to 16384 is equally likely and shares its chance among as many
  // numbers: 1 comes up in 1 of 15 words, 8 in 1 of 120.
  auto power = std::uint64_t(1) << dice.below(15);
  // Spells the number in base 16, lowest digit first: 18 gives "fi", then "den". It is at least 1,
  // so no word is empty.
  for (auto number = power + dice.below(power); number > 0; number /= std::size(syllables)) {
    text += syllables[number % std::size(syllables)];
  }
}

std::string sentence(Dice& dice, std::uint64_t words) {
  std::string text;
  for (std::uint64_t i = 0; i < words; ++i) {
    if (i > 0) text += ' ';
    addWord(text, dice);
  }
  // Needs at least one word.
  text[0] = char(text[0] - 'a' + 'A');
  return text;
}

}  // namespace

CloudDocument generatedDocument(std::size_t number) {
  Dice dice(number);
  CloudDocument document{.id = 1'000'000 + std::int64_t(number), .title = sentence(dice, 3 + dice.below(4))};
  document.body = R"({"type":"doc","content":[)";
  auto longest = std::uint64_t(1) << dice.below(6);  // many are short and some are very long
  for (auto paragraphs = 1 + dice.below(longest); paragraphs > 0; --paragraphs) {
    document.body += R"({"type":"paragraph","content":[{"type":"text","text":")";
    document.body += sentence(dice, 20 + dice.below(40));
    document.body += paragraphs > 1 ? R"(."}]},)" : R"(."}]}]})";
  }
  // Day 28 exists in every month, and 09:00 keeps the update later than the default createdAt,
  // 08:00 on January 1.
  auto month = 1 + dice.below(12), day = 1 + dice.below(28), minute = dice.below(60);
  document.updatedAt = fmt::format("2025-{:02}-{:02}T09:{:02}:00Z", month, day, minute);
  return document;
}

}  // namespace pelora::fakes

/*
 * Reads versions out of free text and compares them by up to three numbers. Both comparisons go
 * through compare, which brings the two lists to one length; managedBeyondTestedMaximum lets the
 * tested version set that length. extractCLIField stands apart and works on what a program prints.
 */
#include "runtime/protocol/version_range.h"

#include <vector>

#include "base/text.h"

namespace pelora::runtime {

namespace {

constexpr std::size_t mostNumbers = 3;

constexpr std::string_view digits = "0123456789";

std::vector<std::uint64_t> numericVersionParts(std::string_view version) {
  std::vector<std::uint64_t> parts;
  while (parts.size() < mostNumbers) {
    // When no digit is left, find_first_of gives npos; the minimum makes that the end of the text,
    // as remove_prefix must not go beyond it.
    version.remove_prefix(std::min(version.find_first_of(digits), version.size()));
    if (version.empty()) break;
    auto end = std::min(version.find_first_not_of(digits), version.size());
    // What doesn't fit is still a large number.
    parts.push_back(text::toNumber<std::uint64_t>(version.substr(0, end)).value_or(UINT64_MAX));
    version.remove_prefix(end);
  }
  return parts;
}

std::strong_ordering compare(std::string_view left, std::string_view right, std::size_t numbers) {
  auto a = numericVersionParts(left), b = numericVersionParts(right);
  // This cuts as well as fills up with 0: at two numbers, 1.18.5 and 1.18 both become 1, 18 and
  // are equal.
  a.resize(numbers);
  b.resize(numbers);
  return a <=> b;
}

}  // namespace

std::strong_ordering compareManagedVersion(std::string_view left, std::string_view right) {
  return compare(left, right, mostNumbers);
}

bool managedBeyondTestedMaximum(const AdapterHealth& health) {
  // A tested version without a number gives 0 here. Both lists are then empty and equal, so no
  // program counts as beyond it.
  auto numbers = numericVersionParts(health.testedMaximum).size();
  return compare(health.version, health.testedMaximum, numbers) > 0;
}

std::string extractCLIField(std::string_view output) {
  auto line = text::onOneLine(output);
  auto words = text::split(line, " ");
  // From the end: in "tool 1.2 (v3.4)" the last word begins with a bracket and is passed over,
  // which leaves "1.2".
  for (auto word = words.rbegin(); word != words.rend(); ++word) {
    word->remove_prefix(std::min(word->find_first_not_of("vV"), word->size()));
    if (word->find_first_of(digits) != 0) continue;
    return std::string(word->substr(0, word->find_last_not_of(",;()") + 1));
  }
  return {};
}

}  // namespace pelora::runtime

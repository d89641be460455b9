#include "shell/updates/semantic_version.h"

#include <algorithm>

#include "base/text.h"

namespace pelora::shell {

namespace {

constexpr std::string_view identifierCharacters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-";

bool isNumeric(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }
bool hasLeadingZero(std::string_view digits) { return digits.size() > 1 && digits[0] == '0'; }

// Dot-separated identifiers of letters, digits and hyphens.
Result<> checkIdentifiers(std::string_view part, bool allowLeadingZeros) {
  for (auto identifier : text::split(part, ".")) {
    if (identifier.empty()) return fail("empty identifier");
    if (identifier.find_first_not_of(identifierCharacters) != identifier.npos) return fail("unexpected character");
    if (!allowLeadingZeros && isNumeric(identifier) && hasLeadingZero(identifier)) {
      return fail("number with a leading zero");
    }
  }
  return {};
}

// Numbers by value, below all other identifiers, which go by their bytes.
std::strong_ordering compareIdentifiers(std::string_view a, std::string_view b) {
  if (isNumeric(a) != isNumeric(b)) return isNumeric(a) ? std::strong_ordering::less : std::strong_ordering::greater;
  if (!isNumeric(a)) return a <=> b;
  auto significant = [](std::string_view digits) {
    return digits.substr(std::min(digits.find_first_not_of('0'), digits.size()));
  };
  auto x = significant(a), y = significant(b);
  if (auto order = x.size() <=> y.size(); order != 0) return order;
  if (auto order = x <=> y; order != 0) return order;
  return a.size() <=> b.size();
}

std::strong_ordering compareParts(std::string_view a, std::string_view b) {
  auto x = text::split(a, "."), y = text::split(b, ".");
  return std::lexicographical_compare_three_way(x.begin(), x.end(), y.begin(), y.end(), compareIdentifiers);
}

}  // namespace

Result<SemanticVersion> SemanticVersion::parse(std::string_view text) {
  SemanticVersion version;
  auto rest = text;
  if (auto plus = rest.find('+'); plus != rest.npos) {
    version.build_ = rest.substr(plus + 1);
    TRY_IN("build metadata", checkIdentifiers(version.build_, true));
    rest = rest.substr(0, plus);
  }
  if (auto hyphen = rest.find('-'); hyphen != rest.npos) {
    version.preRelease_ = rest.substr(hyphen + 1);
    TRY_IN("pre-release", checkIdentifiers(version.preRelease_, false));
    rest = rest.substr(0, hyphen);
  }
  auto numbers = text::split(rest, ".");
  if (numbers.size() != version.numbers_.size()) return fail("MAJOR.MINOR.PATCH expected");
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    auto number = isNumeric(numbers[i]) ? text::toNumber<std::uint64_t>(numbers[i]) : std::nullopt;
    if (!number) return fail("{} is no version number", text::quote(numbers[i]));
    if (hasLeadingZero(numbers[i])) return fail("number with a leading zero");
    version.numbers_[i] = *number;
  }
  return version;
}

std::strong_ordering SemanticVersion::operator<=>(const SemanticVersion& other) const {
  if (auto order = numbers_ <=> other.numbers_; order != 0) return order;
  if (preRelease_.empty() != other.preRelease_.empty()) {
    return preRelease_.empty() ? std::strong_ordering::greater : std::strong_ordering::less;
  }
  if (auto order = compareParts(preRelease_, other.preRelease_); order != 0) return order;
  if (build_.empty() != other.build_.empty()) {
    return build_.empty() ? std::strong_ordering::less : std::strong_ordering::greater;
  }
  return compareParts(build_, other.build_);
}

}  // namespace pelora::shell

#include "shell/updates/semantic_version.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"

namespace pelora::shell {

namespace {

bool isNumeric(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }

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
  // Numbers have no leading zeros, but for those behind "+".
  static const std::string number = R"((0|[1-9]\d*))", identifier = R"((?:0|[1-9]\d*|\d*[A-Za-z-][\dA-Za-z-]*))";
  static const RE2 form(
      fmt::format(R"({0}\.{0}\.{0}(?:-({1}(?:\.{1})*))?(?:\+([\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*))?)", number, identifier));
  SemanticVersion version;
  auto& [major, minor, patch] = version.numbers_;
  bool isOne = RE2::FullMatch(text, form, &major, &minor, &patch, &version.preRelease_, &version.build_);
  return isOne ? Result<SemanticVersion>(std::move(version)) : fail("{} is no version like 1.0.80", text::quote(text));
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

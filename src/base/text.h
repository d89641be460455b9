#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Small things done with text. Text is UTF-8; what comes from outside may be broken, and nothing
// here minds.
namespace pelora::text {

// Without white space at both ends, that of other scripts included.
std::string_view trim(std::string_view text);
inline std::string trimmed(std::string_view text) { return std::string(trim(text)); }
inline bool isBlank(std::string_view text) { return trim(text).empty(); }

// The first that is not blank, trimmed.
std::string_view firstLine(std::string_view text);

// Changes ASCII letters only.
std::string lower(std::string_view text);
bool sameIgnoringCase(std::string_view a, std::string_view b);

// For a list of texts of any kind.
constexpr bool isOneOf(std::string_view text, const auto& list) {
  return std::find(std::begin(list), std::end(list), text) != std::end(list);
}
constexpr bool isOneOf(std::string_view text, std::initializer_list<std::string_view> list) {
  return std::find(list.begin(), list.end(), text) != list.end();
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replaceAll(std::string text, std::string_view from, std::string_view to);
inline std::string withSlashes(std::string_view path) { return replaceAll(std::string(path), "\\", "/"); }

// Each stretch of white space as one blank, and none at both ends.
std::string onOneLine(std::string_view text);

// As a quoted literal for logs and messages: line breaks, quotes and invisible characters escaped.
std::string quote(std::string_view text);

// The first `most` bytes or characters, never cut within a character.
std::string_view cutBytes(std::string_view text, std::size_t most);
std::string_view cutCharacters(std::string_view text, std::size_t most);

// One character, taken off the front of `text`; a byte that starts none gives U+FFFD.
inline constexpr char32_t replacement = U'\uFFFD';
char32_t takeCharacter(std::string_view& text);
void append(std::string& text, char32_t character);
std::string toText(char32_t character);

// With U+FFFD in place of bytes that are no UTF-8.
std::string repair(std::string_view text);
bool isValid(std::string_view text);

int hexDigit(char digit);  // its value; -1 for any other character

// A whole decimal number and nothing else.
template <std::integral Number>
std::optional<Number> toNumber(std::string_view text) {
  Number number{};
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (text.empty() || error != std::errc{} || end != text.data() + text.size()) return {};
  return number;
}

}  // namespace pelora::text

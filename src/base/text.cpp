#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace pelora::text {

namespace {

char lowerLetter(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + ('a' - 'A')) : letter; }

bool continues(char byte) { return (byte & 0xC0) == 0x80; }

bool isSpace(char32_t c) {
  return c == ' ' || (c >= '\t' && c <= '\r') || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

bool isInvisible(char32_t c) {
  return c < 0x20 || (c >= 0x7F && c <= 0xA0) || c == 0xAD || (c >= 0x200B && c <= 0x200F) ||
         (c >= 0x2028 && c <= 0x202F) || (c >= 0x205F && c <= 0x206F) || (c >= 0xE000 && c <= 0xF8FF) || c == 0xFEFF;
}

std::string_view lastCharacter(std::string_view text) {
  auto start = text.size() - 1;
  while (start > 0 && text.size() - start < 4 && continues(text[start])) --start;
  return text.substr(start);
}

void appendQuoted(std::string& quoted, char32_t c) {
  static constexpr std::string_view named = "\a\b\t\n\v\f\r\"\\", names = "abtnvfr\"\\";
  if (c < 0x80) {
    if (auto at = named.find(char(c)); at != named.npos) {
      quoted += '\\';
      quoted += names[at];
      return;
    }
  }
  if (!isInvisible(c)) return append(quoted, c);
  quoted += c < 0x80 ? fmt::format("\\x{:02x}", unsigned(c)) : fmt::format("\\u{:04x}", unsigned(c));
}

}  // namespace

std::string_view trim(std::string_view text) {
  while (!text.empty()) {
    auto rest = text;
    if (!isSpace(takeCharacter(rest))) break;
    text = rest;
  }
  while (!text.empty()) {
    auto last = lastCharacter(text);
    auto rest = last;
    if (!isSpace(takeCharacter(rest)) || !rest.empty()) break;
    text.remove_suffix(last.size());
  }
  return text;
}

std::string_view firstLine(std::string_view text) {
  text = trim(text);
  return trim(text.substr(0, text.find_first_of("\r\n")));
}

std::string lower(std::string_view text) {
  std::string result(text);
  std::transform(result.begin(), result.end(), result.begin(), lowerLetter);
  return result;
}

bool sameIgnoringCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return lowerLetter(x) == lowerLetter(y); });
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> parts;
  while (true) {
    auto at = separator.empty() ? text.npos : text.find(separator);
    parts.push_back(text.substr(0, at));
    if (at == text.npos) return parts;
    text.remove_prefix(at + separator.size());
  }
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  return fmt::format("{}", fmt::join(parts, separator));
}

std::string replaceAll(std::string text, std::string_view from, std::string_view to) {
  auto at = from.empty() ? text.npos : text.find(from);
  if (at == text.npos) return text;
  std::string result;
  std::size_t copied = 0;
  for (; at != text.npos; at = text.find(from, copied)) {
    result.append(text, copied, at - copied);
    result += to;
    copied = at + from.size();
  }
  return result.append(text, copied);
}

std::string onOneLine(std::string_view text) {
  std::string line;
  for (text = trim(text); !text.empty();) {
    auto character = takeCharacter(text);
    if (!isSpace(character)) {
      append(line, character);
    } else if (!line.ends_with(' ')) {
      line += ' ';
    }
  }
  return line;
}

std::string quote(std::string_view text) {
  auto isPlain = [](char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; };
  std::string quoted = "\"";
  while (true) {
    auto plain = std::find_if_not(text.begin(), text.end(), isPlain);  // mostly all of it
    quoted.append(text.begin(), plain);
    text.remove_prefix(plain - text.begin());
    if (text.empty()) break;
    auto before = text;
    auto c = takeCharacter(text);
    bool broken = c == replacement && before.size() - text.size() == 1;
    if (broken) {
      quoted += fmt::format("\\x{:02x}", unsigned(static_cast<unsigned char>(before[0])));
    } else {
      appendQuoted(quoted, c);
    }
  }
  return quoted + '"';
}

std::string_view cutBytes(std::string_view text, std::size_t most) {
  if (text.size() <= most) return text;
  auto end = most;
  while (end > 0 && most - end < 4 && continues(text[end])) --end;
  return text.substr(0, end);
}

std::string_view cutCharacters(std::string_view text, std::size_t most) {
  auto rest = text;
  while (most-- > 0 && !rest.empty()) takeCharacter(rest);
  return text.substr(0, text.size() - rest.size());
}

char32_t takeCharacter(std::string_view& text) {
  auto byte = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
  auto first = byte(0);
  std::size_t length = first < 0x80                    ? 1
                       : first >= 0xC2 && first < 0xE0 ? 2
                       : first >= 0xE0 && first < 0xF0 ? 3
                       : first >= 0xF0 && first < 0xF5 ? 4
                                                       : 0;
  char32_t c = length == 1 ? first : first & (0x7F >> length);
  bool whole = length > 0 && length <= text.size();
  for (std::size_t i = 1; whole && i < length; ++i) {
    whole = continues(text[i]);
    c = (c << 6) | (byte(i) & 0x3F);
  }
  bool overlong = (length == 3 && c < 0x800) || (length == 4 && c < 0x10000);
  if (!whole || overlong || (c >= 0xD800 && c < 0xE000) || c > 0x10FFFF) {
    text.remove_prefix(1);
    return replacement;
  }
  text.remove_prefix(length);
  return c;
}

void append(std::string& text, char32_t c) {
  if (c < 0x80) {
    text += char(c);
  } else if (c < 0x800) {
    text += {char(0xC0 | (c >> 6)), char(0x80 | (c & 0x3F))};
  } else if (c < 0x10000) {
    text += {char(0xE0 | (c >> 12)), char(0x80 | ((c >> 6) & 0x3F)), char(0x80 | (c & 0x3F))};
  } else {
    text += {char(0xF0 | (c >> 18)), char(0x80 | ((c >> 12) & 0x3F)), char(0x80 | ((c >> 6) & 0x3F)),
             char(0x80 | (c & 0x3F))};
  }
}

std::string toText(char32_t character) {
  std::string text;
  append(text, character);
  return text;
}

std::string repair(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) append(result, takeCharacter(text));
  return result;
}

bool isValid(std::string_view text) {
  while (!text.empty()) {
    auto before = text.size();
    if (takeCharacter(text) == replacement && before - text.size() == 1) return false;
  }
  return true;
}

int hexDigit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return -1;
}

}  // namespace pelora::text

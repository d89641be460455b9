#include "base/json.h"

#include <cmath>

#include "base/json_value.h"

namespace pelora::json {

namespace {

// Characters that must not stand in a JSON text, or not in a page, or are to be looked at more closely.
bool needsEscape(unsigned char c, bool forPages) {
  return c < 0x20 || c == '"' || c == '\\' || c >= 0x80 || (forPages && (c == '<' || c == '>' || c == '&'));
}

// Four hexadecimal digits, or -1.
int takeUnit(const char*& next, const char* end) {
  if (end - next < 4) return -1;
  int unit = 0;
  for (int i = 0; i < 4; ++i) {
    int digit = text::hexDigit(*next++);
    if (digit < 0) return -1;
    unit = unit * 16 + digit;
  }
  return unit;
}

bool isHighSurrogate(int unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool isLowSurrogate(int unit) { return unit >= 0xDC00 && unit < 0xE000; }

bool isNumberPart(char c) { return (c >= '0' && c <= '9') || c == '-' || c == '+' || c == '.' || c == 'e' || c == 'E'; }

// As JSON has numbers: no leading zeros or plus, digits on both sides of the point.
bool isNumber(std::string_view text) {
  auto digits = [&] {
    auto size = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(size);
    return size;
  };
  if (text.starts_with('-')) text.remove_prefix(1);
  bool zero = text.starts_with('0');
  auto whole = digits();
  if (whole == 0 || (zero && whole > 1)) return false;
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    if (digits() == 0) return false;
  }
  if (text.starts_with('e') || text.starts_with('E')) {
    text.remove_prefix(1);
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    if (digits() == 0) return false;
  }
  return text.empty();
}

// Where a quote, an escape or a control character stands.
const char* endOfPlain(const char* next, const char* end) {
  while (next < end && *next != '"' && *next != '\\' && static_cast<unsigned char>(*next) >= 0x20) ++next;
  return next;
}

}  // namespace

void Reader::fail(std::string_view reason) {
  if (!ok()) return;
  std::string where;
  for (auto name : path_) where += fmt::format("{}{}", where.empty() ? "" : ".", name);
  error_ = fmt::format("{}{}{} at {}", where, where.empty() ? "" : ": ", reason, place());
}

// People look for a fault in their own files by its line.
std::string Reader::place() const {
  std::string_view text(start_, std::size_t(end_ - start_));
  auto before = text.substr(0, std::size_t(next_ - start_));
  if (text::trim(text).find('\n') == text.npos) return fmt::format("position {}", before.size());
  if (next_ == end_) before = text::trim(before);
  return fmt::format("line {}", 1 + std::count(before.begin(), before.end(), '\n'));
}

Result<> Reader::finish() const {
  if (!ok()) return pelora::fail("{}", error_);
  return {};
}

void Reader::want(std::string_view type) {
  if (peek() == 0) return fail("unexpected end");
  fail(fmt::format("{} expected", type));
}

void Reader::skipSpace() {
  while (next_ < end_ && (*next_ == ' ' || *next_ == '\n' || *next_ == '\t' || *next_ == '\r')) ++next_;
}

char Reader::peek() {
  skipSpace();
  return next_ < end_ ? *next_ : 0;
}

bool Reader::take(char c) {
  if (peek() != c) return false;
  ++next_;
  return true;
}

bool Reader::takeNull() {
  if (peek() != 'n') return false;
  return skip() == "null";
}

void Reader::readText(std::string& text) {
  if (peek() != '"') return want("a text");
  text.clear();
  for (++next_; next_ < end_;) {
    auto plain = next_;
    next_ = endOfPlain(next_, end_);
    text.append(plain, next_);
    if (next_ == end_) break;
    if (*next_ == '"') return void(++next_);
    if (*next_ != '\\') return fail("control character in a text");
    if (++next_ == end_) break;
    static constexpr std::string_view names = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    char escape = *next_++;
    if (auto at = names.find(escape); at != names.npos) {
      text += characters[at];
      continue;
    }
    int unit = escape == 'u' ? takeUnit(next_, end_) : -1;
    if (unit < 0) return fail("unknown escape in a text");
    char32_t c = char32_t(unit);
    if (isHighSurrogate(unit) && end_ - next_ >= 6 && next_[0] == '\\' && next_[1] == 'u') {
      auto second = next_ + 2;
      if (int low = takeUnit(second, end_); isLowSurrogate(low)) {
        c = char32_t(0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00));
        next_ = second;
      }
    }
    text::append(text, c >= 0xD800 && c < 0xE000 ? text::replacement : c);
  }
  fail("unexpected end");
}

void Reader::skipText() {
  for (++next_; (next_ = endOfPlain(next_, end_)) < end_; ++next_) {
    if (*next_ == '"') return void(++next_);
    if (*next_ != '\\') return fail("control character in a text");
    if (++next_ == end_) break;
  }
  fail("unexpected end");
}

// Walks with a list of open brackets of its own: deep nesting from outside must not use up the stack.
std::string_view Reader::skip() {
  if (!ok()) return {};
  skipSpace();
  auto begin = next_;
  std::string open;
  do {
    char c = peek();
    if (c == 0) {
      fail("unexpected end");
    } else if (c == '{' || c == '[') {
      open += c == '{' ? '}' : ']';
      ++next_;
      if (!take(open.back())) {
        if (c == '{' && peek() != '"') want("a member name");
        if (c == '{' && ok()) skipText();
        if (c == '{' && ok() && !take(':')) want("\":\"");
        continue;
      }
      open.pop_back();
    } else if (c == '"') {
      skipText();
    } else {
      auto word = next_;
      while (next_ < end_ && (isNumberPart(*next_) || (*next_ >= 'a' && *next_ <= 'z'))) ++next_;
      std::string_view text(word, std::size_t(next_ - word));
      if (text != "true" && text != "false" && text != "null" && !isNumber(text)) fail("a value expected");
    }
    // A value is complete: close what it completes, then go on to the next one.
    while (ok() && !open.empty()) {
      if (take(open.back())) {
        open.pop_back();
        continue;
      }
      if (!take(',')) {
        want("\",\" or a closing bracket");
      } else if (open.back() == '}') {
        if (peek() != '"') want("a member name");
        if (ok()) skipText();
        if (ok() && !take(':')) want("\":\"");
      }
      break;
    }
  } while (ok() && !open.empty());
  return ok() ? std::string_view(begin, std::size_t(next_ - begin)) : std::string_view();
}

std::string_view Reader::takeWhole() {
  char c = peek();
  if (c != '-' && (c < '0' || c > '9')) return want("a whole number"), std::string_view();
  auto number = skip();
  if (ok() && number.find_first_of(".eE") != number.npos) fail("a whole number expected");
  return number;
}

void Reader::readNumber(double& number) {
  char c = peek();
  if (c != '-' && (c < '0' || c > '9')) return want("a number");
  auto text = skip();
  if (!ok()) return;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc{}) fail("number out of range");
}

// Here alone, as the parser takes seconds to compile. That refuses texts with broken UTF-8 or half a
// character, as pages send them that cut a text within an emoji.
void Reader::readValue(Value& value) {
  switch (peek()) {
    case '{':
      value = Value::object();
      return readObject([&](std::string_view name) { readValue(value[text::repair(name)]); });
    case '[': value = Value::array(); return readList([&] { readValue(value.emplace_back()); });
    case '"': {
      std::string text;
      readText(text);
      value = text::repair(text);
      return;
    }
    default:
      value = Value::parse(skip(), nullptr, false);
      if (value.is_discarded()) fail("number out of range");
  }
}

void Writer::newLine() {
  if (indentation_.empty()) return;
  out_ += '\n';
  for (int level = 0; level < depth_; ++level) out_ += indentation_;
}

void Writer::begin(char bracket) {
  out_ += bracket;
  ++depth_;
  first_ = true;
}

void Writer::end(char bracket) {
  --depth_;
  if (!first_) newLine();
  out_ += bracket;
  first_ = false;
}

void Writer::item() {
  if (!first_) out_ += ',';
  first_ = false;
  newLine();
}

void Writer::name(std::string_view name) {
  item();
  writeText(name);
  out_ += indentation_.empty() ? ":" : ": ";
}

void Writer::writeText(std::string_view text) {
  out_ += '"';
  while (!text.empty()) {
    auto special = [this](char c) { return needsEscape(static_cast<unsigned char>(c), forPages_); };
    auto plain = std::size_t(std::find_if(text.begin(), text.end(), special) - text.begin());
    out_.append(text.substr(0, plain));
    text.remove_prefix(plain);
    if (text.empty()) break;
    char32_t c = text::takeCharacter(text);
    static constexpr std::string_view named = "\"\\\b\f\n\r\t", names = "\"\\bfnrt";
    if (auto at = c < 0x80 ? named.find(char(c)) : named.npos; at != named.npos) {
      out_ += {'\\', names[at]};
    } else if (c < 0x80 || c == 0x2028 || c == 0x2029) {
      fmt::format_to(std::back_inserter(out_), "\\u{:04x}", unsigned(c));
    } else {
      text::append(out_, c);
    }
  }
  out_ += '"';
}

void Writer::writeRaw(std::string_view text) {
  if (text.empty()) out_ += "null";
  bool inText = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (!inText && (c == ' ' || c == '\n' || c == '\r' || c == '\t')) continue;
    out_ += c;
    if (c == '"') inText = !inText;
    if (c == '\\' && ++i < text.size()) out_ += text[i];
  }
}

// In the fewest digits that read back as the same number, with an exponent for very small and large ones.
void Writer::writeNumber(double number) {
  if (!std::isfinite(number)) {
    out_ += "null";
    return;
  }
  char digits[40];
  auto write = [&](std::chars_format form) {
    return std::string(digits, std::to_chars(digits, std::end(digits), number, form).ptr);
  };
  auto size = std::abs(number);
  if (size == 0 || (size >= 1e-6 && size < 0x1p53)) {
    out_ += write(std::chars_format::fixed);
    return;
  }
  auto text = write(std::chars_format::scientific);
  auto e = text.find('e');
  auto exponent = *text::toNumber<int>(std::string_view(text).substr(e + 2));
  if (size < 1 || size >= 1e21) {
    out_ += text.substr(0, e + 2) + std::to_string(exponent);
    return;
  }
  // A whole number that the plain form would give with more digits than it needs.
  text.resize(e);
  std::erase(text, '.');
  text.resize(std::size_t(exponent + 1 + (number < 0)), '0');
  out_ += text;
}

void Writer::writeValue(const Value& value) {
  switch (value.type()) {
    case Value::value_t::object:
      beginObject();
      for (const auto& [key, part] : value.items()) {
        name(key);
        writeValue(part);
      }
      return endObject();
    case Value::value_t::array:
      beginList();
      for (const auto& part : value) {
        item();
        writeValue(part);
      }
      return endList();
    case Value::value_t::string: return writeText(value.get_ref<const std::string&>());
    case Value::value_t::boolean: return write(value.get<bool>());
    case Value::value_t::number_integer: return write(value.get<std::int64_t>());
    case Value::value_t::number_unsigned: return write(value.get<std::uint64_t>());
    case Value::value_t::number_float: return writeNumber(value.get<double>());
    default: out_ += "null";
  }
}

}  // namespace pelora::json

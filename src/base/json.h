#pragma once

#include <charconv>
#include <concepts>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/names.h"
#include "base/result.h"
#include "base/text.h"

// JSON for records. A record lists its members once, for reading and writing:
//
//   struct AdapterHealth {
//     std::string state, message;
//     bool updateAvailable = false;
//
//     void members(auto&& json) {
//       json("state", state);
//       json("message", message, json::OmitEmpty);
//       json("updateAvailable", updateAvailable);
//     }
//   };
//
// Members may be texts, numbers, booleans, records, lists, maps with text keys, optionals and
// pointers of these, enumerations with names, free-form Values and Raw texts. A type of another
// kind joins by having readJSON(json::Reader&), writeJSON(json::Writer&) const, or both.
namespace pelora::json {

using Value = nlohmann::json;  // keeps its members sorted; its insides need base/json_value.h

// A value as it stood in the text, or shall stand there: only the blanks between its parts are left
// out, so that whatever is written fits on one line. Empty is written as null.
struct Raw {
  std::string text;
};

enum Presence { Always, OmitEmpty };

// Reads the first value of `text` and ignores what follows it. A name matches exactly, else without
// regard to case; unknown members are passed over; a missing member, null or an unknown name for an
// enumeration leaves the record's own value. The error names the member and the line or position,
// never the content.
template <class T>
Result<T> decode(std::string_view text);

// Compact without an indentation, else one member a line: "  " or "\t" for each level.
template <class T>
std::string encode(const T& value, std::string_view indentation = {});

// As people and models read it: one member a line, and no escapes for pages.
template <class T>
std::string show(const T& value);

// How many objects and lists may stand within each other in a text that is read.
inline constexpr int deepest = 500;

class Reader;
class Writer;

namespace detail {

template <class T>
concept Record = requires(T& record) {
  record.members([](auto&&...) {});
};
template <class T>
concept ReadsItself = requires(T& value, Reader& reader) {
  value.readJSON(reader);
};
template <class T>
concept WritesItself = requires(const T& value, Writer& writer) {
  value.writeJSON(writer);
};
template <class T>
concept Pointer = requires(const T& value) {
  *value;
  bool(value);
}
&&!std::is_arithmetic_v<T>;
template <class T>
concept Map = requires {
  typename T::mapped_type;
};

}  // namespace detail

// Takes values off a text, one after the other. The first fault stops it: everything after that is
// passed over and finish() tells what was wrong.
class Reader {
 public:
  explicit Reader(std::string_view text) : start_(text.data()), next_(text.data()), end_(text.data() + text.size()) {}

  template <class T>
  void read(T& value);

  // Calls `member(name)` for each member of an object, which must read or skip() its value.
  template <class Member>
  void readObject(Member member);
  // Calls `item()` for each item of a list, which must read or skip() it.
  template <class Item>
  void readList(Item item);

  void readText(std::string& text);
  std::string_view skip();  // the text of the value that was passed over
  bool takeNull();
  char peek();  // first character of the next value; 0 at the end

  void fail(std::string_view reason);  // at the current position
  bool ok() const { return error_.empty(); }
  Result<> finish() const;

 private:
  template <class T>
  void readMember(T& record, std::string_view name);
  void readNumber(double& number);
  void readValue(Value& value);
  void want(std::string_view type);
  std::string place() const;
  std::string_view takeWhole();  // the digits of a whole number
  void skipSpace();
  bool take(char c);
  void skipText();
  void enter(std::string_view name) { path_.push_back(name); }
  void leave() {
    if (ok()) path_.pop_back();
  }

  const char *start_, *next_, *end_;
  std::vector<std::string_view> path_;  // the members being read; kept as they were at the first fault
  std::string error_;
  int depth_ = 0;
};

// Puts values into a text: members in the order in which they come, maps sorted, "<", ">" and "&"
// escaped where the text may stand in a page, broken UTF-8 repaired.
class Writer {
 public:
  explicit Writer(std::string_view indentation = {}, bool forPages = true)
      : indentation_(indentation), forPages_(forPages) {}

  template <class T>
  void write(const T& value);

  void beginObject() { begin('{'); }
  void name(std::string_view name);
  void endObject() { end('}'); }
  void beginList() { begin('['); }
  void item();  // before each item
  void endList() { end(']'); }

  void writeText(std::string_view text);
  void writeRaw(std::string_view text);

  std::string take() { return std::move(out_); }

 private:
  void begin(char bracket);
  void end(char bracket);
  void newLine();
  void writeNumber(double number);
  void writeValue(const Value& value);

  std::string out_;
  std::string_view indentation_;
  int depth_ = 0;
  bool forPages_ = true;
  bool first_ = true;
};

// Whether OmitEmpty leaves the value out: empty texts, names and lists, 0, false, null, unset times. A record never is.
template <class T>
bool isEmpty(const T& value) {
  if constexpr (std::is_same_v<T, Raw>) {
    return value.text.empty();
  } else if constexpr (std::is_same_v<T, Value>) {
    return value.is_null() || (value.is_structured() && value.empty());
  } else if constexpr (requires { value.empty(); }) {
    return value.empty();
  } else if constexpr (std::is_enum_v<T>) {
    return nameOf(value).empty();
  } else if constexpr (std::constructible_from<bool, const T&>) {
    return !value;
  } else {
    return false;
  }
}

template <class T>
void Reader::read(T& value) {
  if (!ok()) return;
  if constexpr (std::is_same_v<T, Raw>) {
    value.text = skip();
  } else if constexpr (std::is_same_v<T, Value>) {
    readValue(value);
  } else if constexpr (detail::ReadsItself<T>) {
    value.readJSON(*this);
  } else if (takeNull()) {
    if constexpr (detail::Pointer<T>) value = T{};
  } else if constexpr (std::is_same_v<T, bool>) {
    auto c = peek();
    if (c != 't' && c != 'f') return want("true or false");
    value = skip() == "true";
  } else if constexpr (std::integral<T>) {
    auto digits = takeWhole();
    if (!ok()) return;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc{} || end != digits.data() + digits.size()) fail("number out of range");
  } else if constexpr (std::floating_point<T>) {
    double number = 0;
    readNumber(number);
    if (ok()) value = T(number);
  } else if constexpr (std::is_same_v<T, std::string>) {
    readText(value);
  } else if constexpr (std::is_enum_v<T>) {
    std::string name;
    readText(name);
    value = withName<T>(name).value_or(value);
  } else if constexpr (detail::Record<T>) {
    readObject([&](std::string_view name) { readMember(value, name); });
  } else if constexpr (detail::Map<T>) {
    value.clear();
    readObject([&](std::string_view name) { read(value[std::string(name)]); });
  } else if constexpr (requires { value.emplace_back(); }) {
    value.clear();
    readList([&] {
      typename T::value_type item{};
      read(item);
      value.push_back(std::move(item));
    });
  } else {
    using Item = std::remove_cvref_t<decltype(*value)>;
    Item item{};
    read(item);
    if constexpr (requires { value.emplace(item); }) {
      value.emplace(std::move(item));
    } else {
      value = T(new Item(std::move(item)));
    }
  }
}

template <class T>
void Reader::readMember(T& record, std::string_view name) {
  bool found = false;
  auto readWhere = [&](auto matches) {
    record.members([&](std::string_view member, auto& value, Presence = Always) {
      if (found || !matches(member)) return;
      found = true;
      enter(member);
      read(value);
      leave();
    });
  };
  readWhere([&](std::string_view member) { return member == name; });
  if (!found) readWhere([&](std::string_view member) { return text::sameIgnoringCase(member, name); });
  if (!found) skip();
}

template <class Member>
void Reader::readObject(Member member) {
  if (peek() != '{') return want("an object");
  if (++depth_ > deepest) return fail("nested too deep");
  take('{');
  std::string name;
  for (bool first = true; ok() && !take('}'); first = false) {
    if (!first && !take(',')) return want("\",\" or \"}\"");
    if (peek() != '"') return want("a member name");
    readText(name);
    if (ok() && !take(':')) return want("\":\"");
    if (ok()) member(std::string_view(name));
  }
  --depth_;
}

template <class Item>
void Reader::readList(Item item) {
  if (peek() != '[') return want("a list");
  if (++depth_ > deepest) return fail("nested too deep");
  take('[');
  for (bool first = true; ok() && !take(']'); first = false) {
    if (!first && !take(',')) return want("\",\" or \"]\"");
    item();
  }
  --depth_;
}

template <class T>
void Writer::write(const T& value) {
  if constexpr (std::is_same_v<T, Raw>) {
    writeRaw(value.text);
  } else if constexpr (std::is_same_v<T, Value>) {
    writeValue(value);
  } else if constexpr (detail::WritesItself<T>) {
    value.writeJSON(*this);
  } else if constexpr (std::is_same_v<T, bool>) {
    out_ += value ? "true" : "false";
  } else if constexpr (std::integral<T>) {
    char digits[24];
    out_.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
  } else if constexpr (std::floating_point<T>) {
    writeNumber(value);
  } else if constexpr (std::is_enum_v<T>) {
    writeText(nameOf(value));
  } else if constexpr (std::convertible_to<T, std::string_view>) {
    writeText(value);
  } else if constexpr (detail::Record<T>) {
    beginObject();
    // members() serves reading too and so takes a changeable record; writing changes nothing.
    const_cast<T&>(value).members([&](std::string_view member, const auto& part, Presence presence = Always) {
      if (presence == OmitEmpty && isEmpty(part)) return;
      name(member);
      write(part);
    });
    endObject();
  } else if constexpr (detail::Map<T>) {
    beginObject();
    for (const auto& [key, part] : value) {
      name(key);
      write(part);
    }
    endObject();
  } else if constexpr (requires { value.begin(); }) {
    beginList();
    for (const auto& part : value) {
      item();
      write(part);
    }
    endList();
  } else if (value) {
    write(*value);
  } else {
    out_ += "null";
  }
}

template <class T>
Result<T> decode(std::string_view text) {
  T value{};
  Reader reader(text);
  reader.read(value);
  TRY(reader.finish());
  return value;
}

template <class T>
std::string encode(const T& value, std::string_view indentation) {
  Writer writer(indentation);
  writer.write(value);
  return writer.take();
}

template <class T>
std::string show(const T& value) {
  Writer writer("  ", false);
  writer.write(value);
  return writer.take();
}

}  // namespace pelora::json

#include "http/message.h"

#include <fmt/chrono.h>
#include <glib.h>

#include <algorithm>
#include <cstring>

#include "base/text.h"

namespace pelora::http {

namespace {

auto named(std::string_view name) {
  return [name](const Headers::Line& line) { return text::sameIgnoringCase(line.first, name); };
}

class TextStream : public BodyStream {
 public:
  explicit TextStream(std::string text) : text_(std::move(text)) {}

  Result<std::size_t> read(char* buffer, std::size_t size) override {
    auto count = std::min(size, text_.size() - read_);
    std::memcpy(buffer, text_.data() + read_, count);
    read_ += count;
    return count;
  }

 private:
  std::string text_;
  std::size_t read_ = 0;
};

}  // namespace

std::string_view Headers::get(std::string_view name) const {
  auto line = std::find_if(lines_.begin(), lines_.end(), named(name));
  return line == lines_.end() ? std::string_view() : std::string_view(line->second);
}

bool Headers::has(std::string_view name) const { return std::any_of(lines_.begin(), lines_.end(), named(name)); }

void Headers::set(std::string_view name, std::string value) {
  auto line = std::find_if(lines_.begin(), lines_.end(), named(name));
  if (line == lines_.end()) return add(std::string(name), std::move(value));
  line->second = std::move(value);
  lines_.erase(std::remove_if(line + 1, lines_.end(), named(name)), lines_.end());
}

void Headers::add(std::string name, std::string value) {
  if (lines_.empty()) lines_.reserve(8);
  lines_.emplace_back(std::move(name), std::move(value));
}

void Headers::remove(std::string_view name) { std::erase_if(lines_, named(name)); }

std::unique_ptr<BodyStream> bodyOf(std::string text) { return std::make_unique<TextStream>(std::move(text)); }

std::string Request::parameter(std::string_view name) const {
  for (const auto& [place, value] : places) {
    if (place == name) return value;
  }
  for (auto pair : text::split(query, "&")) {
    auto at = std::min(pair.find('='), pair.size());
    if (percentDecode(pair.substr(0, at), true) != name) continue;
    return percentDecode(pair.substr(std::min(at + 1, pair.size())), true);
  }
  return {};
}

Result<std::string> Request::body(std::size_t limit) const {
  constexpr std::size_t pieceSize = 16 << 10;  // on the heap: a connection's stack stays small
  std::string content;
  while (true) {
    auto used = content.size();
    content.resize(used + pieceSize);
    auto size = TRY(stream->read(content.data() + used, pieceSize));
    content.resize(used + size);
    if (size == 0) return content;
    if (content.size() > limit) return fail(errors::tooLarge, "request body too large");
  }
}

std::string_view reasonPhrase(int status) {
  static constexpr std::pair<int, std::string_view> phrases[] = {
      {101, "Switching Protocols"},
      {200, "OK"},
      {201, "Created"},
      {202, "Accepted"},
      {204, "No Content"},
      {206, "Partial Content"},
      {302, "Found"},
      {304, "Not Modified"},
      {400, "Bad Request"},
      {401, "Unauthorized"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {408, "Request Timeout"},
      {409, "Conflict"},
      {412, "Precondition Failed"},
      {413, "Payload Too Large"},
      {416, "Range Not Satisfiable"},
      {417, "Expectation Failed"},
      {426, "Upgrade Required"},
      {429, "Too Many Requests"},
      {431, "Request Header Fields Too Large"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {502, "Bad Gateway"},
      {503, "Service Unavailable"},
      {505, "HTTP Version Not Supported"},
  };
  auto found =
      std::find_if(std::begin(phrases), std::end(phrases), [&](const auto& row) { return row.first == status; });
  return found == std::end(phrases) ? std::string_view() : found->second;
}

bool isToken(std::string_view text) {
  constexpr std::string_view others = "!#$%&'*+-.^_`|~";
  auto fits = [&](char c) { return g_ascii_isalnum(c) || others.find(c) != others.npos; };
  return !text.empty() && std::all_of(text.begin(), text.end(), fits);
}

std::string dateText(Time time) { return fmt::format("{:%a, %d %b %Y %H:%M:%S} GMT", fmt::gmtime(time.seconds())); }

std::string percentDecode(std::string_view text, bool plusIsSpace) {
  if (text.find('%') == text.npos && !plusIsSpace) return std::string(text);
  std::string decoded;
  decoded.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    int high = text[i] == '%' && i + 2 < text.size() ? text::hexDigit(text[i + 1]) : -1;
    int low = high < 0 ? -1 : text::hexDigit(text[i + 2]);
    if (low >= 0) {
      decoded += char(high * 16 + low);
      i += 2;
    } else {
      decoded += plusIsSpace && text[i] == '+' ? ' ' : text[i];
    }
  }
  return decoded;
}

std::string percentEncode(std::string_view text) {
  if (text.empty()) return {};
  std::unique_ptr<char, decltype(&::g_free)> encoded(
      ::g_uri_escape_bytes(reinterpret_cast<const guint8*>(text.data()), text.size(), nullptr), &::g_free);
  return encoded.get();
}

}  // namespace pelora::http

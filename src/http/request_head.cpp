#include "http/request_head.h"

#include "base/text.h"

namespace pelora::http {

namespace {

using Verdict = std::optional<Refusal>;

constexpr Refusal malformed{400, "malformed request"};

bool isControl(unsigned char c) { return c < ' ' || c == 0x7F; }

std::string_view withoutBlanks(std::string_view text) {
  auto isBlank = [](char c) { return c == ' ' || c == '\t'; };
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

// What stands before `separator`; both are taken off `text`.
std::string_view take(std::string_view& text, char separator) {
  auto part = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(part.size() + 1, text.size()));
  return part;
}

// headSize() has seen to it that each line feed follows a carriage return.
std::string_view takeLine(std::string_view& text) {
  auto line = take(text, '\n');
  line.remove_suffix(1);
  return line;
}

// "/path?query", "http://host/path?query" as for a proxy, or "*".
Verdict readTarget(std::string_view target, RequestHead& head) {
  if (std::any_of(target.begin(), target.end(), isControl)) return malformed;
  if (auto scheme = target.substr(0, 7); text::sameIgnoringCase(scheme, "http://")) {
    target.remove_prefix(scheme.size());
    auto host = target.substr(0, target.find_first_of("/?"));
    head.headers.add("Host", std::string(host));
    target.remove_prefix(host.size());
  } else if (!target.starts_with("/") && !(target == "*" && head.method == "OPTIONS")) {
    return malformed;
  }
  auto path = target.substr(0, target.find('?'));
  if (path.size() < target.size()) head.query = target.substr(path.size() + 1);
  head.rawPath = path.empty() ? "/" : path;
  head.path = percentDecode(head.rawPath);
  if (head.path.find('\0') != head.path.npos) return malformed;
  return {};
}

// "METHOD target HTTP/1.1"
Verdict readRequestLine(std::string_view line, RequestHead& head) {
  auto method = take(line, ' '), target = take(line, ' '), version = line;
  if (!isToken(method) || version.size() != 8 || !version.starts_with("HTTP/")) return malformed;
  if (version.back() < '0' || version.back() > '9') return malformed;
  if (!version.starts_with("HTTP/1.")) return Refusal{505, "only HTTP/1.1 is spoken here"};
  head.http10 = version.back() == '0';
  head.keepAlive = !head.http10;
  head.method = method;
  return readTarget(target, head);
}

struct Framing {
  int hosts = 0, lengths = 0, encodings = 0;
};

Verdict readHeader(std::string_view line, RequestHead& head, Framing& framing) {
  auto colon = std::min(line.find(':'), line.size());
  auto name = line.substr(0, colon);
  if (colon == line.size() || !isToken(name)) return malformed;  // also a line that goes on from the one before
  auto value = withoutBlanks(line.substr(colon + 1));
  if (std::any_of(value.begin(), value.end(), [](char c) { return isControl(c) && c != '\t'; })) return malformed;

  auto is = [&](std::string_view known) { return text::sameIgnoringCase(name, known); };
  if (is("Host")) {
    if (++framing.hosts > 1) return malformed;
    if (head.headers.has("Host")) return {};  // the one in the target holds
  } else if (is("Content-Length")) {
    auto size = text::toNumber<std::uint64_t>(value);
    if (++framing.lengths > 1 || !size) return malformed;
    head.bodySize = *size;
  } else if (is("Transfer-Encoding")) {
    if (++framing.encodings > 1 || head.http10) return malformed;
    if (!text::sameIgnoringCase(value, "chunked")) return Refusal{501, "unknown transfer encoding"};
    head.chunked = true;
  } else if (is("Connection")) {
    for (auto option : text::split(value, ",")) {
      if (text::sameIgnoringCase(withoutBlanks(option), "close")) head.keepAlive = false;
      if (text::sameIgnoringCase(withoutBlanks(option), "keep-alive") && head.http10) head.keepAlive = true;
    }
  } else if (is("Expect")) {
    if (!text::sameIgnoringCase(value, "100-continue")) return Refusal{417, "unknown expectation"};
    head.expectsContinue = !head.http10;
  }
  head.headers.add(std::string(name), std::string(value));
  return {};
}

}  // namespace

std::size_t headSize(std::string_view bytes, std::size_t searched) {
  for (auto end = bytes.find('\n', searched); end != bytes.npos; end = bytes.find('\n', end + 1)) {
    auto before = bytes.substr(0, end);
    if (!before.ends_with('\r') || before.ends_with("\n\r")) return end + 1;
  }
  return 0;
}

std::optional<Refusal> parseHead(std::string_view text, RequestHead& head) {
  if (!text.ends_with("\r\n\r\n")) return malformed;
  text.remove_suffix(2);  // the empty line
  if (auto refusal = readRequestLine(takeLine(text), head)) return refusal;
  Framing framing;
  while (!text.empty()) {
    if (auto refusal = readHeader(takeLine(text), head, framing)) return refusal;
  }
  if (framing.hosts == 0 && !head.http10) return Refusal{400, "the Host header is missing"};
  if (framing.lengths > 0 && framing.encodings > 0) return malformed;
  return {};
}

std::optional<std::uint64_t> parseChunkSize(std::string_view line) {
  auto digits = line.substr(0, line.find(';'));
  std::uint64_t size = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), size, 16);
  if (digits.empty() || error != std::errc{} || end != digits.data() + digits.size()) return {};
  if (std::any_of(line.begin(), line.end(), isControl)) return {};
  return size;
}

}  // namespace pelora::http

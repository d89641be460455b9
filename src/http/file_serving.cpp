#include "http/file_serving.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/secrets.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::http {

namespace {

struct Range {
  std::uint64_t start = 0, size = 0;
};

// The time in a header, in seconds since 1970; none when it is missing or no time.
std::optional<time_t> timeIn(const Headers& headers, std::string_view name) {
  auto time = ::curl_getdate(std::string(headers.get(name)).c_str(), nullptr);
  return time < 0 ? std::nullopt : std::optional(time);
}

// What the conditions of the request make of it: 412, 304, or 0 when the file is to be sent. Files have
// no ETag here, so that only "*" matches one.
int statusByConditions(const Headers& headers, time_t changed) {
  if (headers.has("If-Match")) {
    if (text::trim(headers.get("If-Match")) != "*") return 412;
  } else if (auto since = timeIn(headers, "If-Unmodified-Since"); since && changed > *since) {
    return 412;
  }
  if (headers.has("If-None-Match")) {
    if (text::trim(headers.get("If-None-Match")) == "*") return 304;
  } else if (auto since = timeIn(headers, "If-Modified-Since"); since && changed <= *since) {
    return 304;
  }
  return 0;
}

// One "first-last", "first-" or "-count" of a file. Fails when it is broken; empty when it lies outside.
Result<Range> parseRange(std::string_view text, std::uint64_t fileSize) {
  auto dash = text.find('-');
  if (dash == text.npos) return fail("broken range");
  auto first = text::trim(text.substr(0, dash)), last = text::trim(text.substr(dash + 1));
  auto from = text::toNumber<std::uint64_t>(first), to = text::toNumber<std::uint64_t>(last);
  if ((!from && !first.empty()) || (!to && !last.empty()) || (!from && !to)) return fail("broken range");
  if (!from) {
    auto size = std::min(*to, fileSize);
    return Range{fileSize - size, size};
  }
  if (to && *to < *from) return fail("broken range");
  if (*from >= fileSize) return Range{};
  return Range{*from, std::min(to.value_or(fileSize), fileSize - 1) - *from + 1};
}

// The ranges that are asked for and exist. None at all: the whole file is.
Result<std::vector<Range>> rangesIn(const Headers& headers, std::uint64_t fileSize, time_t changed) {
  constexpr std::string_view unit = "bytes=";
  auto text = text::trim(headers.get("Range"));
  if (fileSize == 0 || !text::sameIgnoringCase(text.substr(0, unit.size()), unit)) return {};
  if (headers.has("If-Range") && timeIn(headers, "If-Range") != changed) return {};
  std::vector<Range> ranges;
  std::uint64_t sum = 0;
  for (auto part : text::split(text.substr(unit.size()), ",")) {
    if (text::isBlank(part)) continue;
    auto range = TRY(parseRange(text::trim(part), fileSize));
    if (range.size > 0) ranges.push_back(range);
    sum += range.size;
  }
  if (ranges.empty()) return fail("no such range");
  if (sum > fileSize) ranges.clear();  // more than the file itself
  return ranges;
}

std::string contentRange(const Range& range, std::uint64_t fileSize) {
  return fmt::format("bytes {}-{}/{}", range.start, range.start + range.size - 1, fileSize);
}

// A piece of the answer: text, then bytes of the file.
struct Piece {
  std::string before;
  Range range;
};

// The parts of an answer with several ranges, each with a head of its own.
std::vector<Piece> partsOf(const std::vector<Range>& ranges, std::uint64_t fileSize, std::string_view type,
                           std::string_view boundary) {
  std::vector<Piece> parts;
  for (const auto& range : ranges) {
    auto head = fmt::format("\r\n--{}\r\nContent-Type: {}\r\nContent-Range: {}\r\n\r\n", boundary, type,
                            contentRange(range, fileSize));
    parts.push_back({std::move(head), range});
  }
  parts.push_back({fmt::format("\r\n--{}--\r\n", boundary), {}});
  return parts;
}

// False when the client has gone or the file has become shorter.
bool send(ResponseWriter& reply, int file, Range range) {
  std::vector<char> buffer(std::min<std::uint64_t>(range.size, 64 << 10));
  while (range.size > 0) {
    auto size = ::pread(file, buffer.data(), std::min<std::uint64_t>(range.size, buffer.size()), off_t(range.start));
    if (size < 0 && errno == EINTR) continue;
    if (size <= 0 || !reply.write({buffer.data(), std::size_t(size)})) return false;
    range.start += std::uint64_t(size);
    range.size -= std::uint64_t(size);
    if (range.size > 0 && !reply.flush()) return false;  // never keeps a large file in memory
  }
  return true;
}

void send(ResponseWriter& reply, int file, int status, const std::vector<Piece>& pieces) {
  std::uint64_t size = 0;
  for (const auto& piece : pieces) size += piece.before.size() + piece.range.size;
  reply.headers().set("Content-Length", std::to_string(size));
  reply.start(status);
  for (const auto& piece : pieces) {
    if (!piece.before.empty() && !reply.write(piece.before)) return;
    if (!send(reply, file, piece.range)) return;
  }
}

std::string typeOf(const fs::path& name, int file) {
  char beginning[512];
  auto size = ::pread(file, beginning, sizeof beginning, 0);
  return std::string(mediaTypeOf(name, {beginning, std::size_t(std::max<ssize_t>(size, 0))}));
}

}  // namespace

void serveFile(const Request& request, ResponseWriter& reply, const fs::path& name) {
  Descriptor file(::open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe would wait for its writer
  struct stat status {};
  if (!file || ::fstat(file.number(), &status) != 0 || !S_ISREG(status.st_mode)) {
    return writeError(reply, 404, "file not found");
  }
  auto size = std::uint64_t(status.st_size);
  auto& headers = reply.headers();
  headers.set("Last-Modified", dateText(Time::at(status.st_mtime)));
  headers.set("Accept-Ranges", "bytes");
  headers.remove("Cache-Control");  // a kept copy is asked about before it is used
  if (int code = statusByConditions(request.headers, status.st_mtime)) return reply.start(code);

  auto ranges = rangesIn(request.headers, size, status.st_mtime);
  if (!ranges) {
    headers.set("Content-Range", fmt::format("bytes */{}", size));
    return writeText(reply, 416, ranges.error().text());
  }
  if (!headers.has("Content-Type")) headers.set("Content-Type", typeOf(name, file.number()));
  if (ranges->empty()) return send(reply, file.number(), 200, {{{}, {0, size}}});
  if (ranges->size() == 1) {
    headers.set("Content-Range", contentRange(ranges->front(), size));
    return send(reply, file.number(), 206, {{{}, ranges->front()}});
  }
  auto boundary = randomHex(16);
  auto parts = partsOf(*ranges, size, headers.get("Content-Type"), boundary);
  headers.set("Content-Type", "multipart/byteranges; boundary=" + boundary);
  send(reply, file.number(), 206, parts);
}

}  // namespace pelora::http

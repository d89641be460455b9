#include "http/request_body.h"

namespace pelora::http {

namespace {

constexpr std::uint64_t worthSkipping = 256 << 10;
constexpr std::size_t longestLine = 4 << 10;

}  // namespace

RequestBody::RequestBody(SocketStream& stream, const Context& context, const RequestHead& head, Duration quietTime)
    : stream_(&stream),
      context_(context),
      quietTime_(quietTime),
      chunked_(head.chunked),
      awaitsContinue_(head.expectsContinue),
      finished_(!head.chunked && head.bodySize == 0),
      left_(head.bodySize) {}

Result<std::size_t> RequestBody::read(char* buffer, std::size_t size) {
  if (finished_ || size == 0) return 0;
  if (!stream_) return fail(errors::closed, "the request is over");
  auto count = readNext(buffer, size);
  if (!count) detach();
  return count;
}

Result<std::size_t> RequestBody::readNext(char* buffer, std::size_t size) {
  bool isAwaited = std::exchange(awaitsContinue_, false) && stream_->buffered().empty();
  if (isAwaited) TRY(stream_->write(context_, "HTTP/1.1 100 Continue\r\n\r\n"));
  if (chunked_ && left_ == 0) TRY(nextChunk());
  if (finished_) return 0;
  auto count = TRY_IN("read request body", stream_->read(limit(), buffer, std::min<std::uint64_t>(size, left_)));
  if (count == 0) return fail(errors::closed, "the client hung up in the middle of the request body");
  left_ -= count;
  finished_ = !chunked_ && left_ == 0;
  return count;
}

bool RequestBody::endIsNear() const {
  return finished_ || (stream_ && !chunked_ && !awaitsContinue_ && left_ <= worthSkipping);
}

Result<> RequestBody::skipRest(const Context& context) {
  context_ = context;
  char waste[4 << 10];
  while (TRY(read(waste, sizeof waste)) > 0) {
  }
  return {};
}

// Each chunk's data ends with an empty line of its own; behind the last chunk may stand more headers.
Result<> RequestBody::nextChunk() {
  if (!std::exchange(firstChunk_, false) && !TRY(line()).empty()) return fail("broken chunk in the request body");
  auto size = parseChunkSize(TRY(line()));
  if (!size) return fail("broken chunk size in the request body");
  left_ = *size;
  if (left_ > 0) return {};
  std::size_t trailers = 0;
  for (auto trailer = TRY(line()); !trailer.empty(); trailer = TRY(line())) {
    if ((trailers += trailer.size()) > longestLine) return fail("too much behind the request body");
  }
  finished_ = true;
  return {};
}

Result<std::string> RequestBody::line() {
  while (true) {
    auto bytes = stream_->buffered();
    if (auto end = bytes.find('\n'); end != bytes.npos) {
      auto text = bytes.substr(0, end);
      if (!text.ends_with('\r')) return fail("broken line in the request body");
      std::string line(text.substr(0, end - 1));
      stream_->consume(end + 1);
      return line;
    }
    if (bytes.size() > longestLine) return fail("too long a line in the request body");
    if (TRY(stream_->readAhead(limit())) == 0) {
      return fail(errors::closed, "the client hung up in the middle of the request body");
    }
  }
}

}  // namespace pelora::http

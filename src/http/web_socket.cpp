/*
 * Carries WebSocket messages in frames over a raw connection. Reading goes from State::read()
 * through readFrame() to fillInput(), which collects bytes in `input` until a frame is whole;
 * read() then joins frames into messages and deals with control frames itself. Everything written
 * passes through send(), one frame at a time. A reader may take the `writing` lock while it holds
 * `reading`, to answer a ping or a close, but never the other way round. Each direction remembers
 * its own end, in `end` and `writingEnded`.
 */
#include "http/web_socket.h"

#include <sodium.h>

#include "base/queue.h"
#include "base/text.h"

namespace pelora::http {

namespace {

enum class Opcode { more = 0, text = 1, binary = 2, close = 8, ping = 9, pong = 10 };

struct Frame {
  Opcode opcode;
  bool last;  // of its message
  std::string payload;
};

constexpr int brokenFrame = 1002, noCode = 1005, lost = 1006, brokenText = 1007, tooLong = 1009;

constexpr Duration closeTime = 1s;  // for a close frame and its answer

// The lowest `bytes` bytes, highest first: 1002 in two bytes is 03 EA.
std::string bigEndian(std::uint64_t number, int bytes) {
  std::string text;
  while (bytes-- > 0) text += char(number >> (8 * bytes));
  return text;
}

std::uint64_t fromBigEndian(std::string_view text) {
  std::uint64_t number = 0;
  for (unsigned char c : text) number = number << 8 | c;
  return number;
}

// XOR undoes itself, so this both masks and unmasks. `key` must have four bytes, and starts over
// with each payload.
void mask(std::string_view key, char* data, std::size_t size) {
  for (std::size_t i = 0; i < size; ++i) data[i] ^= key[i % 4];
}

// A whole frame as it is sent.
std::string frameOf(Opcode opcode, std::string_view payload, bool masked) {
  // The bit 0x80 marks a last frame: messages are sent unsplit. Up to 125 the size stands in the
  // second byte; 300 is written as 126 and then 01 2C, and from 65536 on 127 comes before eight
  // bytes.
  std::string frame{char(0x80 | int(opcode))};
  const int maskBit = masked ? 0x80 : 0;
  if (payload.size() < 126) {
    frame += char(maskBit | int(payload.size()));
  } else if (payload.size() <= 0xFFFF) {
    frame += char(maskBit | 126) + bigEndian(payload.size(), 2);
  } else {
    frame += char(maskBit | 127) + bigEndian(payload.size(), 8);
  }
  if (!masked) return frame.append(payload);
  auto key = bigEndian(::randombytes_random(), 4);
  frame.append(key).append(payload);
  // Masks the copy within the frame; the caller's bytes stay as they are.
  mask(key, frame.data() + frame.size() - payload.size(), payload.size());
  return frame;
}

// Also tests the codes that arrive. 1004, 1005 and 1006 are reserved and may not stand in a close
// frame.
bool mayBeSent(int code) {
  return (code >= 1000 && code <= 1014 && code != 1004 && code != noCode && code != lost) ||
         (code >= 3000 && code <= 4999);
}

// Whether the first two bytes of a frame can be right.
bool isWhole(unsigned char first, unsigned char second, bool masked) {
  // 81 85, for example, is a last text frame, masked, with 5 bytes. The bits 0x70 must be zero,
  // and control frames, from opcode 8 on, must be unsplit and shorter than 126 bytes.
  int opcode = first & 0x0F, size = second & 0x7F;
  bool last = first & 0x80, known = opcode <= int(Opcode::binary) || (opcode >= 8 && opcode <= int(Opcode::pong));
  return known && (first & 0x70) == 0 && bool(second & 0x80) == masked && (opcode < 8 || (last && size < 126));
}

std::string closedWith(int code, std::string_view reason) {
  return fmt::format("closed with {} {}", code, text::quote(reason));
}

}  // namespace

struct WebSocket::State {
  State(std::shared_ptr<RawConnection> connection, bool opener, std::size_t longestMessage)
      : connection(std::move(connection)), opener(opener), longestMessage(longestMessage) {}

  const std::shared_ptr<RawConnection> connection;
  const bool opener;  // masks its frames; the other end's are not masked
  const std::size_t longestMessage;

  // Guards the three fields below it, as `writing` guards `writingEnded`. With two locks a waiting
  // reader doesn't hold up writers.
  TaskLock reading;
  std::string input;             // begins with the next frame
  std::optional<Message> begun;  // a message whose last frame is still to come
  std::optional<Error> end;      // what every further read fails with

  TaskLock writing;
  bool writingEnded = false;  // nothing may follow what was written

  Result<Message> read(const Context& context);
  Result<Frame> readFrame(const Context& context);
  Result<> fillInput(const Context& context, std::size_t size);
  Failure endWith(std::string how);
  Failure answerClose(const Context& context, std::string_view payload);
  Failure refuse(const Context& context, int code, std::string_view reason);

  Result<> send(const Context& context, Opcode opcode, std::string_view payload);
};

Result<WebSocket::Message> WebSocket::State::read(const Context& context) {
  auto held = TRY(reading.take(context));
  while (true) {
    auto [opcode, last, payload] = TRY(readFrame(context));
    if (opcode == Opcode::pong) continue;
    if (opcode == Opcode::close) return answerClose(context, payload);
    if (opcode == Opcode::ping) {
      (void)send(context, Opcode::pong, payload);  // unless the goodbye has been said
      continue;
    }
    // A continuation needs a message that has begun, and a new message may not start within one.
    // Control frames were dealt with above, so they may come between the pieces.
    if ((opcode == Opcode::more) != begun.has_value()) return refuse(context, brokenFrame, "message out of order");
    if (!begun) begun = Message{.binary = opcode == Opcode::binary};
    begun->data += payload;
    if (!last) continue;
    auto message = *std::exchange(begun, std::nullopt);
    // Only the whole message can be checked, since a character may be split between two frames.
    if (!message.binary && !text::isValid(message.data)) return refuse(context, brokenText, "text is no UTF-8");
    return message;
  }
}

// Leaves the frame in `input` until it is whole, so that the next call can go on.
Result<Frame> WebSocket::State::readFrame(const Context& context) {
  TRY(fillInput(context, 2));
  auto first = static_cast<unsigned char>(input[0]), second = static_cast<unsigned char>(input[1]);
  if (!isWhole(first, second, !opener)) return refuse(context, brokenFrame, "broken frame");
  auto opcode = Opcode(first & 0x0F);

  std::uint64_t size = second & 0x7F;
  std::size_t sizeBytes = size < 126 ? 0 : size == 126 ? 2 : 8;
  // Where the payload begins: for a server and a payload of 300 bytes, 2 + 2 + 4 for the mask key.
  auto start = 2 + sizeBytes + (opener ? 0 : 4);
  TRY(fillInput(context, start));
  if (sizeBytes > 0) size = fromBigEndian(std::string_view(input).substr(2, sizeBytes));
  // Checked before the payload is waited for, so that an announced size alone claims no memory.
  // What has begun never exceeds the limit, so the subtraction can't wrap; control frames are
  // short already.
  if (opcode < Opcode::close && size > longestMessage - (begun ? begun->data.size() : 0))
    return refuse(context, tooLong, fmt::format("message longer than {} bytes", longestMessage));

  TRY(fillInput(context, start + size));
  Frame frame{opcode, bool(first & 0x80), input.substr(start, size)};
  if (!opener) mask(std::string_view(input).substr(start - 4, 4), frame.payload.data(), size);
  input.erase(0, start + size);
  return frame;
}

// Waits until `input` has `size` bytes.
Result<> WebSocket::State::fillInput(const Context& context, std::size_t size) {
  // Asking for more than is missing fetches several small frames at once. The upper bound lets
  // `input` grow only with what really arrives: a missing megabyte is read in steps of at most
  // 65536 bytes.
  constexpr std::size_t least = 4 << 10, most = 64 << 10;  // of one read
  while (input.size() < size) {
    if (end) return fail(*end);
    auto had = input.size();
    input.resize(had + std::clamp(size - had, least, most));
    auto count = connection->read(context, input.data() + had, input.size() - had);
    input.resize(had + count.value_or(0));
    // Has to come before the next test: a context that ended leaves `input` and `end` alone,
    // whereas any other failure is final, as is a connection that has finished.
    if (!count && context.ended()) return fail(context.cause());
    if (count.value_or(0) == 0) return endWith("connection lost");
  }
  return {};
}

Failure WebSocket::State::endWith(std::string how) {
  // With nothing left in `input`, every later read reaches the test of `end` in fillInput().
  input.clear();
  end = Error(std::move(how), errors::closed);
  return fail(*end);
}

Failure WebSocket::State::answerClose(const Context& context, std::string_view payload) {
  std::string how = "closed";
  if (!payload.empty()) {
    auto code = int(fromBigEndian(payload.substr(0, 2)));
    // For a payload of one byte the minimum keeps substr() from throwing; the test below then
    // refuses it. An empty payload is a valid goodbye without a code.
    auto reason = payload.substr(std::min<std::size_t>(2, payload.size()));
    if (payload.size() < 2 || !mayBeSent(code) || !text::isValid(reason))
      return refuse(context, brokenFrame, "broken goodbye");
    how = closedWith(code, reason);
  }
  (void)send(context.within(closeTime), Opcode::close, payload.substr(0, 2));
  return endWith(std::move(how));
}

// Closes because of what the other end has sent.
Failure WebSocket::State::refuse(const Context& context, int code, std::string_view reason) {
  // One limit for both the goodbye and the reading after it, so this takes about a second at most.
  auto limit = context.within(closeTime);
  (void)send(limit, Opcode::close, bigEndian(std::uint64_t(code), 2).append(reason));
  // To hang up while something is still arriving would reset the connection before the close frame is read.
  for (char rest[1024]; connection->read(limit, rest, sizeof rest).value_or(0) > 0;) {
  }
  return endWith(closedWith(code, reason));
}

Result<> WebSocket::State::send(const Context& context, Opcode opcode, std::string_view payload) {
  auto frame = frameOf(opcode, payload, opener);
  auto held = TRY(writing.take(context));
  // The wait for the lock may have outlasted the context. Failing before the first byte leaves the
  // connection usable for other writers.
  if (context.ended()) return fail(context.cause());
  if (writingEnded) return fail(errors::closed, "closed");
  auto sent = connection->write(context, frame);
  // A failed write may have left part of a frame behind, and whatever followed would be read as
  // its rest.
  writingEnded = !sent || opcode == Opcode::close;
  return sent;
}

WebSocket::WebSocket(std::shared_ptr<RawConnection> connection, bool opener, std::size_t longestMessage)
    : state_(std::make_unique<State>(std::move(connection), opener, longestMessage)) {}

WebSocket::~WebSocket() = default;

Result<WebSocket::Message> WebSocket::read(const Context& context) { return state_->read(context); }

Result<> WebSocket::writeText(const Context& context, std::string_view text) {
  return state_->send(context, Opcode::text, text);
}

Result<> WebSocket::writeBinary(const Context& context, std::string_view bytes) {
  return state_->send(context, Opcode::binary, bytes);
}

void WebSocket::close(int code, std::string_view reason) {
  // A control frame holds at most 125 bytes, two of which are the code.
  constexpr std::size_t longestReason = 123;
  auto limit = Context().within(closeTime);
  auto payload = code == noCode ? "" : bigEndian(std::uint64_t(code), 2).append(text::cutBytes(reason, longestReason));
  if (!state_->send(limit, Opcode::close, payload)) return;
  // Messages that still arrive are dropped. The first read that fails ends this: by the answer, a
  // lost connection or the time limit.
  while (state_->read(limit)) {
  }
}

}  // namespace pelora::http

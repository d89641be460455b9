/*
 * Reads and writes one connected socket, holding bytes that were read ahead in `buffer_` between
 * `begin_` and `end_`. Both ways of reading ahead append there, and read() hands those bytes out
 * before it turns to the socket. Except in readAheadIdly(), the socket is tried without waiting,
 * and only EAGAIN leads to a wait through the context.
 */
#include "http/socket_stream.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <cstring>

namespace pelora::http {

namespace {

constexpr std::size_t usualSize = 4 << 10;

// Takes off what has been sent.
void skip(msghdr& message, std::size_t size) {
  // With pieces of 100, 5 and 2000 bytes and 103 sent, the first is dropped and the second keeps
  // its last 2 bytes. Empty pieces go too, so that write() comes to an end.
  for (; message.msg_iovlen > 0 && size >= message.msg_iov->iov_len; --message.msg_iovlen) {
    size -= message.msg_iov++->iov_len;
  }
  if (message.msg_iovlen == 0) return;
  message.msg_iov->iov_base = static_cast<char*>(message.msg_iov->iov_base) + size;
  message.msg_iov->iov_len -= size;
}

}  // namespace

void SocketStream::growBuffer() {
  // Leaves room for at least one byte, since a recv() into no room would return 0 like a finished
  // connection. Views from buffered() don't survive this.
  if (begin_ == end_) begin_ = end_ = 0;
  if (end_ < buffer_.size()) return;
  if (begin_ > 0) {
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  } else {
    buffer_.resize(std::max(usualSize, 2 * buffer_.size()));
  }
}

Result<std::size_t> SocketStream::readAhead(const Context& context) {
  growBuffer();
  auto size = TRY(receive(context, buffer_.data() + end_, buffer_.size() - end_));
  end_ += size;
  return size;
}

std::size_t SocketStream::readAheadIdly() {
  growBuffer();
  ssize_t size;
  do {
    size = ::recv(descriptor(), buffer_.data() + end_, buffer_.size() - end_, 0);
  } while (size < 0 && errno == EINTR);
  // A time limit that has run out, an error and a finished connection all look the same to the
  // caller.
  if (size <= 0) return 0;
  end_ += size;
  return size;
}

Result<std::size_t> SocketStream::read(const Context& context, char* buffer, std::size_t size) {
  if (buffered().empty()) return receive(context, buffer, size);
  size = std::min(size, buffered().size());
  std::memcpy(buffer, buffered().data(), size);
  consume(size);
  return size;
}

Result<std::size_t> SocketStream::receive(const Context& context, char* buffer, std::size_t size) {
  while (true) {
    if (context.ended()) return fail(context.cause());
    auto count = ::recv(descriptor(), buffer, size, MSG_DONTWAIT);
    if (count >= 0) return std::size_t(count);
    if (errno == EAGAIN) {
      TRY(context.waitReadable(descriptor()));
    } else if (errno != EINTR) {
      return fail(Error::ofSystem(errno));
    }
  }
}

Result<> SocketStream::write(const Context& context, std::initializer_list<std::string_view> pieces) {
  iovec parts[4];
  msghdr message{};
  message.msg_iov = parts;
  for (auto piece : pieces) parts[message.msg_iovlen++] = {const_cast<char*>(piece.data()), piece.size()};
  while (message.msg_iovlen > 0) {
    // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE, which by default
    // ends the process.
    auto sent = ::sendmsg(descriptor(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent >= 0) {
      skip(message, sent);
    } else if (errno == EAGAIN) {
      TRY_IN("the other end takes nothing", context.within(sendTime_).waitWritable(descriptor()));
    } else if (errno != EINTR) {
      return fail(Error::ofSystem(errno));
    }
  }
  return {};
}

}  // namespace pelora::http

#pragma once

#include <initializer_list>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "http/message.h"

namespace pelora::http {

// A connected socket, and the bytes that were read from it before anybody asked for them. One thread
// may read while another writes.
class SocketStream : public RawConnection {
 public:
  // A write fails when the other end takes nothing for `sendTime`.
  SocketStream(Descriptor socket, Duration sendTime) : socket_(std::move(socket)), sendTime_(sendTime) {}

  // Read, but not taken yet.
  std::string_view buffered() const { return {buffer_.data() + begin_, end_ - begin_}; }
  void consume(std::size_t size) { begin_ += size; }

  // Waits for more of it. How much came; 0 when the other end has finished.
  Result<std::size_t> readAhead(const Context& context);

  // The same for a connection that may stay idle: as long as the socket's own time limit allows. The
  // kernel alone waits, which spares a busy connection two calls.
  std::size_t readAheadIdly();

  Result<std::size_t> read(const Context& context, char* buffer, std::size_t size) override;
  Result<> write(const Context& context, std::string_view bytes) override { return write(context, {bytes}); }

  // All pieces as one write; at most four.
  Result<> write(const Context& context, std::initializer_list<std::string_view> pieces);

  int descriptor() const { return socket_.number(); }

 private:
  void growBuffer();
  Result<std::size_t> receive(const Context& context, char* buffer, std::size_t size);

  const Descriptor socket_;
  const Duration sendTime_;
  std::vector<char> buffer_;
  std::size_t begin_ = 0, end_ = 0;
};

}  // namespace pelora::http

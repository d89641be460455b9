#pragma once

#include "http/request_head.h"
#include "http/socket_stream.h"

namespace pelora::http {

// The body of the request that a connection is at. Its handler may keep it longer than the connection
// lives, but not read it then.
class RequestBody : public BodyStream {
 public:
  // A client that sends nothing for `quietTime` in the middle of it is given up.
  RequestBody(SocketStream& stream, const Context& context, const RequestHead& head, Duration quietTime);

  Result<std::size_t> read(char* buffer, std::size_t size) override;

  bool finished() const { return finished_; }

  // Whether what nobody has read is little enough to be skipped, so that the next request can be found.
  bool endIsNear() const;
  Result<> skipRest(const Context& context);

  // The handler has returned, or nobody knows where to go on: no more reading.
  void detach() { stream_ = nullptr; }

 private:
  Result<std::size_t> readNext(char* buffer, std::size_t size);
  Context limit() const { return context_.within(quietTime_); }
  Result<> nextChunk();
  Result<std::string> line();

  SocketStream* stream_;
  Context context_;
  const Duration quietTime_;
  const bool chunked_;
  bool awaitsContinue_;  // the client waits to be told to send it
  bool firstChunk_ = true;
  bool finished_ = false;
  std::uint64_t left_;  // of the body, or of the chunk
};

}  // namespace pelora::http

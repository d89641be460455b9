#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "http/request_body.h"
#include "http/socket_stream.h"

namespace pelora::http {

// Where a connection stands: between two requests, at one, at the last that it will serve, or in the
// hands of a handler that has taken it over.
enum class Phase { idle, busy, last, takenOver };

// The answer to one request over its connection.
class SocketReply : public ResponseWriter {
 public:
  // All of them outlive it. It waits for a slow client no longer than `context` lives.
  SocketReply(const std::shared_ptr<SocketStream>& stream, std::atomic<Phase>& phase, const Context& context,
              const RequestHead& head, const RequestBody& body);

  Headers& headers() override { return headers_; }
  void start(int status) override;
  Result<> write(std::string_view bytes) override;
  Result<> flush() override { return send(false); }
  void breakOff() override;
  Result<std::shared_ptr<RawConnection>> takeOver() override;

  // The handler has returned: sends what is missing. Whether another request may follow.
  bool finish();

  // The handler has failed: says so, or breaks off a stream that has begun.
  void abandon();

 private:
  Result<> send(bool last);
  std::string headText(bool last);
  void frameBody(bool last);

  const std::shared_ptr<SocketStream>& stream_;
  std::atomic<Phase>& phase_;
  const Context& context_;
  const RequestBody& requestBody_;
  const bool http10_, headOnly_;
  bool keep_;

  Headers headers_;
  int status_ = 0;
  std::string body_;  // what is not sent yet
  bool headSent_ = false, bodyless_ = false, chunked_ = false;
  std::optional<std::uint64_t> left_;  // of a body whose size the handler has told
  std::optional<Error> broken_;
};

}  // namespace pelora::http

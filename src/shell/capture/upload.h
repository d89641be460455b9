#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "http/web_socket.h"

namespace pelora::shell {

// The way of all captured sound to the bridge's transcription. Any thread may send.
class CaptureUpload {
 public:
  static Result<std::shared_ptr<CaptureUpload>> open(const Context& context, std::uint16_t port,
                                                     const std::string& session, const std::string& pin);

  // One frame of a channel, as a whole. Dropped once the upload has ended.
  Result<> sendAudioFrame(std::uint8_t channel, const std::vector<std::int16_t>& samples);

  // Tells that no more sound will come. Only the first call does.
  void finish();

  // Says goodbye, after finish().
  void close();

 private:
  explicit CaptureUpload(std::unique_ptr<http::WebSocket> socket) : socket_(std::move(socket)) {}

  std::mutex mutex_;
  const std::unique_ptr<http::WebSocket> socket_;
  bool ended_ = false;
};

}  // namespace pelora::shell

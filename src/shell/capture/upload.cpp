#include "shell/capture/upload.h"

namespace pelora::shell {

Result<std::shared_ptr<CaptureUpload>> CaptureUpload::open(const Context& context, std::uint16_t port,
                                                           const std::string& session, const std::string& pin) {
  auto url = fmt::format("ws://127.0.0.1:{}/transcribe/ingest?session={}&pin={}", port, http::percentEncode(session),
                         http::percentEncode(pin));
  auto socket = TRY_IN("could not reach the local transcription service", http::WebSocket::connect(context, url));
  return std::shared_ptr<CaptureUpload>(new CaptureUpload(std::move(socket)));
}

Result<> CaptureUpload::sendAudioFrame(std::uint8_t channel, const std::vector<std::int16_t>& samples) {
  std::string message(1, char(channel));
  message.reserve(1 + samples.size() * 2);
  for (auto sample : samples) message += {char(sample & 0xFF), char((sample >> 8) & 0xFF)};
  std::lock_guard lock(mutex_);
  if (ended_) return {};
  TRY_IN("audio upload failed", socket_->writeBinary(Context(), message));
  return {};
}

void CaptureUpload::finish() {
  std::lock_guard lock(mutex_);
  if (!std::exchange(ended_, true)) (void)socket_->writeText(Context(), "end");
}

void CaptureUpload::close() { socket_->close(1005); }

}  // namespace pelora::shell

#pragma once

#include <memory>
#include <mutex>

#include "shell/capture/session.h"
#include "shell/pages/call.h"
#include "shell/pages/events.h"

namespace pelora::shell {

// The recording of the moment, if there is one, and what pages know of it. Any thread may call.
class CaptureSupervisor {
 public:
  CaptureSupervisor(platform::Audio& audio, PageEvents& events) : audio_(audio), events_(events) {}

  Result<> start(const Context& context, const CaptureStartArgs& args);
  void stop();

  CaptureStatus status() const;

  Commands commands();

 private:
  void emitCaptureState(const CaptureStatus& status);

  platform::Audio& audio_;
  PageEvents& events_;
  mutable std::mutex statusMutex_;
  CaptureStatus status_;
  std::mutex sessionMutex_;  // held through a whole start or stop
  std::unique_ptr<CaptureSession> session_;
};

}  // namespace pelora::shell

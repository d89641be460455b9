#pragma once

#include <memory>
#include <mutex>

#include "shell/capture/session.h"
#include "shell/pages/call.h"

namespace pelora::shell {

struct CaptureStatus {
  std::string state = "idle";  // "idle", "recording" or "error"
  std::optional<std::string> error;
  std::vector<std::string> channels;  // as the page asked for them

  void members(auto&& json) {
    json("state", state);
    json("error", error);
    json("channels", channels);
  }
};

// The recording of the moment, if there is one, and what pages know of it.
class CaptureSupervisor {
 public:
  explicit CaptureSupervisor(Shell& shell) : shell_(shell) {}

  Result<> start(const CaptureStartArgs& args);
  void stop();

  CaptureStatus status() const;
  void emitCaptureState(const CaptureStatus& status);

 private:
  Shell& shell_;
  std::mutex sessionMutex_;  // held through a whole start or stop
  std::unique_ptr<CaptureSession> session_;
  mutable std::mutex statusMutex_;
  CaptureStatus status_;
};

CaptureSupervisor& captureSupervisor(Shell& shell);

Commands captureCommands();

}  // namespace pelora::shell

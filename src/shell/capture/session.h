#pragma once

#include <functional>

#include "base/json.h"
#include "base/tasks.h"
#include "platform/audio.h"
#include "shell/capture/upload.h"

namespace pelora::shell {

// What a page asks for when it starts a capture.
struct CaptureStartArgs {
  std::uint16_t port = 0;  // of the bridge
  std::string sessionID, pin;
  std::vector<std::string> channels;      // "mic" or "system"; the index tells the channels apart on the wire
  std::optional<std::string> microphone;  // by name; none or blank: the default one
  bool includeSystem = false;

  void readJSON(json::Reader& reader);
};

// The channels that are microphones, by their index.
Result<std::vector<std::uint8_t>> captureSources(const CaptureStartArgs& args);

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

// One recording of a microphone, sent as it goes on.
class CaptureSession {
 public:
  // Tells that it records, and that it has failed, on the session's own thread.
  using OnStatus = std::function<void(const CaptureStatus& status)>;

  // Returns when the microphone plays, or why it doesn't. One that gives no sound for `longestGap` has failed: in a
  // silent room it still does.
  static Result<std::unique_ptr<CaptureSession>> start(const Context& context, platform::Audio& audio,
                                                       const CaptureStartArgs& args,
                                                       const std::vector<std::uint8_t>& channels, OnStatus onStatus,
                                                       Duration longestGap = 10s);

  // Sends what is left, then ends the upload. Waits 5 s at most.
  ~CaptureSession();

  // False once the microphone has failed.
  bool isLive() const;

 private:
  struct Shared;

  explicit CaptureSession(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}

  std::shared_ptr<Shared> shared_;
  std::unique_ptr<Tasks> thread_ = std::make_unique<Tasks>();
};

}  // namespace pelora::shell

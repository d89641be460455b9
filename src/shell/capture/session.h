#pragma once

#include <thread>

#include "shell/capture/upload.h"
#include "shell/shell.h"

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

// One recording: a thread for each microphone, all sending over one upload.
class CaptureSession {
 public:
  // Returns when every microphone plays, or why one doesn't.
  static Result<std::unique_ptr<CaptureSession>> start(Shell& shell, const CaptureStartArgs& args,
                                                       const std::vector<std::uint8_t>& sources);

  // Sends what is left, then ends the upload. Waits 5 s at most.
  ~CaptureSession();

  // False once a microphone has failed or all threads have ended.
  bool isLive() const;

  // Tells pages that it records, unless it has failed meanwhile.
  void announce();

 private:
  struct Shared;
  struct Thread {
    std::thread thread;
    Context ended;
  };

  explicit CaptureSession(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}

  std::shared_ptr<Shared> shared_;  // with threads that may outlive the session
  std::vector<Thread> threads_;
};

}  // namespace pelora::shell

/*
 * Keeps at most one recording session and answers pages' capture calls. Status changes come from
 * the session's thread through emitCaptureState, which stores the latest for status() and sends it
 * to pages. Two mutexes keep the session and its status apart, so the status can be read while a
 * start or stop waits for the device.
 */
#include "shell/capture/commands.h"

#include "base/json_object.h"

namespace pelora::shell {

namespace {

std::string listDevices(platform::Audio& audio) {
  std::vector<json::Raw> inputs;
  auto usual = audio.defaultMicrophone().value_or(platform::Microphone());
  // Devices that can't be listed give an empty list, not an error.
  for (const auto& [name, rate, channels] : audio.microphones().value_or(std::vector<platform::Microphone>())) {
    // They are known by their names.
    inputs.push_back({json::encode(json::object("id", name, "name", name, "default", name == usual.name))});
  }
  return json::encode(json::object("inputs", inputs, "loopback_supported", false));
}

}  // namespace

Result<> CaptureSupervisor::start(const Context& context, const CaptureStartArgs& args) {
  auto sources = TRY(captureSources(args));
  std::lock_guard lock(sessionMutex_);
  if (session_ && session_->isLive()) return fail("capture is already running");
  // Ends a session that has failed, which closes its upload before a new one is opened.
  session_.reset();
  auto onStatus = [this](const CaptureStatus& status) { emitCaptureState(status); };
  session_ = TRY(CaptureSession::start(context, audio_, args, sources, onStatus));
  return {};
}

void CaptureSupervisor::stop() {
  {
    std::lock_guard lock(sessionMutex_);
    session_.reset();
  }
  emitCaptureState({});
}

CaptureStatus CaptureSupervisor::status() const {
  std::lock_guard lock(statusMutex_);
  return status_;
}

// May run on the recording thread while start() or stop() holds sessionMutex_ and waits for that
// thread, so it mustn't take that lock.
void CaptureSupervisor::emitCaptureState(const CaptureStatus& status) {
  {
    std::lock_guard lock(statusMutex_);
    status_ = status;
  }
  events_.send("capture-state", json::encode(status));
}

Commands CaptureSupervisor::commands() {
  return {
      {"capture_start", Runs::asTask,
       [this](const Call& call) -> Result<std::string> {
         auto args = TRY(call.value<CaptureStartArgs>("args"));
         TRY(start(call.context(), args));
         return nothing();
       }},
      {"capture_stop", Runs::asTask,
       [this](const Call&) {
         stop();
         return nothing();
       }},
      {"capture_status", Runs::inlined, [this](const Call&) { return json::encode(status()); }},
      {"capture_list_devices", Runs::asTask, [this](const Call&) { return listDevices(audio_); }},
  };
}

}  // namespace pelora::shell

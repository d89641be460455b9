#include "shell/capture/commands.h"

namespace pelora::shell {

namespace {

struct Input {
  std::string name;
  bool isDefault = false;

  void members(auto&& json) {
    json("id", name);  // microphones are known by their names
    json("name", name);
    json("default", isDefault);
  }
};

struct Devices {
  std::vector<Input> inputs;
  bool loopbackSupported = false;

  void members(auto&& json) {
    json("inputs", inputs);
    json("loopback_supported", loopbackSupported);
  }
};

Devices listDevices(platform::Audio& audio) {
  auto usual = audio.defaultInput();
  auto usualName = usual ? (*usual)->name() : Result<std::string>(fail(usual.error()));
  Devices devices;
  for (const auto& device : audio.devices().value_or(std::vector<std::shared_ptr<platform::AudioDevice>>{})) {
    auto name = device->name();
    if (device->offersInput() && name) devices.inputs.push_back({*name, usualName && *usualName == *name});
  }
  return devices;
}

}  // namespace

Result<> CaptureSupervisor::start(const Context& context, const CaptureStartArgs& args) {
  auto sources = TRY(captureSources(args));
  std::lock_guard lock(sessionMutex_);
  if (session_ && session_->isLive()) return fail("capture is already running");
  session_.reset();
  auto tell = [this](const CaptureStatus& status) { emitCaptureState(status); };
  session_ = TRY(CaptureSession::start(context, audio_, args, sources, tell));
  session_->announce();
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
      {"capture_list_devices", Runs::asTask, [this](const Call&) { return json::encode(listDevices(audio_)); }},
  };
}

}  // namespace pelora::shell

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

Result<std::string> listDevices(Shell& shell, const Arguments&) {
  auto& audio = shell.platform().audio;
  auto usual = audio.defaultInput();
  auto usualName = usual ? (*usual)->name() : Result<std::string>(fail(usual.error()));
  Devices devices;
  for (const auto& device : audio.devices().value_or(std::vector<std::shared_ptr<platform::AudioDevice>>{})) {
    auto name = device->name();
    if (device->offersInput() && name) devices.inputs.push_back({*name, usualName && *usualName == *name});
  }
  return json::encode(devices);
}

Result<std::string> startCapture(Shell& shell, const Arguments& arguments) {
  TRY(captureSupervisor(shell).start(TRY(arguments.value<CaptureStartArgs>("args"))));
  return nothing();
}

Result<std::string> stopCapture(Shell& shell, const Arguments&) {
  captureSupervisor(shell).stop();
  return nothing();
}

}  // namespace

Result<> CaptureSupervisor::start(const CaptureStartArgs& args) {
  auto sources = TRY(captureSources(args));
  std::lock_guard lock(sessionMutex_);
  if (session_ && session_->isLive()) return fail("capture is already running");
  session_.reset();
  session_ = TRY(CaptureSession::start(shell_, args, sources));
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
  shell_.emit("capture-state", json::encode(status));
}

CaptureSupervisor& captureSupervisor(Shell& shell) {
  return shell.component<CaptureSupervisor>([&] { return std::make_unique<CaptureSupervisor>(shell); });
}

Commands captureCommands() {
  return {
      {"capture_start", Runs::asTask, startCapture},
      {"capture_stop", Runs::asTask, stopCapture},
      {"capture_status", Runs::inlined,
       [](Shell& shell, const Arguments&) -> Result<std::string> {
         return json::encode(captureSupervisor(shell).status());
       }},
      {"capture_list_devices", Runs::asTask, listDevices},
  };
}

}  // namespace pelora::shell

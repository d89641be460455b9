#include "platform/portaudio/audio.h"

#include <alsa/asoundlib.h>
#include <jack/jack.h>
#include <portaudio.h>

#include <atomic>
#include <mutex>

namespace pelora::platform::portaudio {

namespace {

// PortAudio takes one call at a time, and learns of new devices only when it starts again, which
// would end open streams.
std::mutex mutex;
bool started = false;
int openStreams = 0;

Result<> check(PaError status) {
  if (status == paNoError) return {};
  auto* host = ::Pa_GetLastHostErrorInfo();
  if (status == paUnanticipatedHostError && host && *host->errorText) return fail("{}", host->errorText);
  return fail("{}", ::Pa_GetErrorText(status));
}

void ignoreALSA(const char*, int, const char*, int, const char*, ...) {}

// Looking for devices, the libraries below would print a page of what they haven't found.
void silenceLibraries() {
  ::snd_lib_error_set_handler(&ignoreALSA);
  ::jack_set_error_function([](const char*) {});
  ::jack_set_info_function([](const char*) {});
}

Result<> findDevices() {
  if (started && openStreams > 0) return {};
  if (std::exchange(started, false)) ::Pa_Terminate();
  silenceLibraries();
  TRY(check(::Pa_Initialize()));
  started = true;
  return {};
}

class Stream final : public InputStream {
 public:
  using OnSamples = std::function<void(const void*, std::size_t)>;
  using OnFailure = std::function<void(std::string)>;

  Stream(int channels, OnSamples onSamples, OnFailure onFailure)
      : channels_(std::size_t(channels)), onSamples_(std::move(onSamples)), onFailure_(std::move(onFailure)) {}

  Result<> open(const PaStreamParameters& input, double rate) {
    TRY(check(
        ::Pa_OpenStream(&stream_, &input, nullptr, rate, paFramesPerBufferUnspecified, paNoFlag, &onBuffer, this)));
    ++openStreams;
    return check(::Pa_SetStreamFinishedCallback(stream_, &onFinished));
  }

  ~Stream() override {
    if (!stream_) return;
    stopping_ = true;
    // Pa_StopStream() would wait until the device gives sound again. This one still does for a sound server that hangs,
    // and must hold up nobody else then.
    ::Pa_AbortStream(stream_);
    std::lock_guard lock(mutex);
    ::Pa_CloseStream(stream_);
    --openStreams;
  }

  Result<> start() override {
    std::lock_guard lock(mutex);
    return check(::Pa_StartStream(stream_));
  }

 private:
  static int onBuffer(const void* input, void*, unsigned long frames, const PaStreamCallbackTimeInfo*,
                      PaStreamCallbackFlags, void* self) {
    auto& stream = *static_cast<Stream*>(self);
    if (input) stream.onSamples_(input, frames * stream.channels_);
    return paContinue;
  }
  static void onFinished(void* self) {
    auto& stream = *static_cast<Stream*>(self);
    if (!stream.stopping_) stream.onFailure_("the device has stopped");
  }

  const std::size_t channels_;
  const OnSamples onSamples_;
  const OnFailure onFailure_;
  PaStream* stream_ = nullptr;
  std::atomic<bool> stopping_ = false;
};

// Known by its name: its number changes when devices come and go.
class Device final : public AudioDevice {
 public:
  explicit Device(const PaDeviceInfo& info)
      : name_(info.name), channels_(info.maxInputChannels), rate_(info.defaultSampleRate) {}

  Result<std::string> name() const override { return name_; }
  bool offersInput() const override { return channels_ > 0; }

  // Some devices offer a hundred channels; the voice is in the first two.
  Result<InputConfig> defaultInput() const override {
    if (!offersInput()) return fail("{} has no input", name_);
    return InputConfig{rate_, std::min(channels_, 2), SampleFormat::f32, "f32"};
  }

  Result<std::unique_ptr<InputStream>> open(const InputConfig& config, Stream::OnSamples onSamples,
                                            Stream::OnFailure onFailure) override {
    if (config.format != SampleFormat::f32) return fail("sample format {} isn't offered", config.formatName);
    auto stream = std::make_unique<Stream>(config.channels, std::move(onSamples), std::move(onFailure));
    std::lock_guard lock(mutex);
    auto number = TRY(findNumber());
    auto latency = ::Pa_GetDeviceInfo(number)->defaultHighInputLatency;
    TRY(stream->open({number, config.channels, paFloat32, latency, nullptr}, config.rate));
    return stream;
  }

 private:
  Result<PaDeviceIndex> findNumber() const {
    for (int i = 0; i < ::Pa_GetDeviceCount(); ++i) {
      auto* info = ::Pa_GetDeviceInfo(i);
      if (info->name == name_ && info->maxInputChannels > 0) return i;
    }
    return fail(errors::notFound, "{} is gone", name_);
  }

  const std::string name_;
  const int channels_;
  const double rate_;
};

}  // namespace

Result<std::vector<std::shared_ptr<AudioDevice>>> Audio::devices() {
  std::lock_guard lock(mutex);
  TRY(findDevices());
  std::vector<std::shared_ptr<AudioDevice>> devices;
  for (int i = 0; i < ::Pa_GetDeviceCount(); ++i) devices.push_back(std::make_shared<Device>(*::Pa_GetDeviceInfo(i)));
  return devices;
}

Result<std::shared_ptr<AudioDevice>> Audio::defaultInput() {
  std::lock_guard lock(mutex);
  auto number = started ? ::Pa_GetDefaultInputDevice() : paNoDevice;
  if (number == paNoDevice) {
    TRY(findDevices());
    number = ::Pa_GetDefaultInputDevice();
  }
  if (number == paNoDevice) return fail(errors::notFound, "no input device");
  return std::make_shared<Device>(*::Pa_GetDeviceInfo(number));
}

}  // namespace pelora::platform::portaudio

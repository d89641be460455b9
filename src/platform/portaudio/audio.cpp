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
  using OnSamples = std::function<void(std::span<const float>)>;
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
    if (input) stream.onSamples_({static_cast<const float*>(input), frames * stream.channels_});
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

// Some devices offer a hundred channels; the voice is in the first two.
Microphone describe(const PaDeviceInfo& device) {
  return {device.name, device.defaultSampleRate, std::min(device.maxInputChannels, 2)};
}

// Devices are known by their names: the numbers change when others come and go.
Result<PaDeviceIndex> numberOf(const Microphone& microphone) {
  for (int i = 0; i < ::Pa_GetDeviceCount(); ++i) {
    auto* device = ::Pa_GetDeviceInfo(i);
    if (device->name == microphone.name && device->maxInputChannels > 0) return i;
  }
  return fail(errors::notFound, "{} is gone", microphone.name);
}

}  // namespace

Result<std::vector<Microphone>> Audio::microphones() {
  std::lock_guard lock(mutex);
  TRY(findDevices());
  std::vector<Microphone> microphones;
  for (int i = 0; i < ::Pa_GetDeviceCount(); ++i) microphones.push_back(describe(*::Pa_GetDeviceInfo(i)));
  std::erase_if(microphones, [](auto& each) { return each.channels == 0; });
  return microphones;
}

Result<Microphone> Audio::defaultMicrophone() {
  std::lock_guard lock(mutex);
  auto number = started ? ::Pa_GetDefaultInputDevice() : paNoDevice;
  if (number == paNoDevice) {
    TRY(findDevices());
    number = ::Pa_GetDefaultInputDevice();
  }
  if (number == paNoDevice) return fail(errors::notFound, "no input device");
  return describe(*::Pa_GetDeviceInfo(number));
}

Result<std::unique_ptr<InputStream>> Audio::open(const Microphone& microphone, Stream::OnSamples onSamples,
                                                 Stream::OnFailure onFailure) {
  auto stream = std::make_unique<Stream>(microphone.channels, std::move(onSamples), std::move(onFailure));
  std::lock_guard lock(mutex);
  auto number = TRY(numberOf(microphone));
  auto latency = ::Pa_GetDeviceInfo(number)->defaultHighInputLatency;
  TRY(stream->open({number, microphone.channels, paFloat32, latency, nullptr}, microphone.rate));
  return stream;
}

}  // namespace pelora::platform::portaudio

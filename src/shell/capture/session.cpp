/*
 * Records the microphone and uploads it in frames of 16 kHz sound. start() opens the upload, then
 * starts a thread that opens the device and tells through `started` how that went. From then on
 * the device's callback puts mono buffers in a queue, and record() resamples them, cuts frames and
 * sends each once for every microphone channel. `stopping` joins both sides: the destructor sets
 * it to end the recording, and fail() sets it when the recording breaks off by itself.
 */
#include "shell/capture/session.h"

#include <set>

#include "base/queue.h"
#include "base/text.h"
#include "shell/capture/samples.h"

namespace pelora::shell {

namespace {

constexpr std::size_t frameSize = 4000;  // samples: a quarter of a second

using Buffers = Queue<std::vector<float>>;

Result<platform::Microphone> findMicrophone(platform::Audio& audio, const std::optional<std::string>& wanted) {
  if (!wanted || text::isBlank(*wanted)) {
    auto microphone = audio.defaultMicrophone();
    return microphone ? microphone : fail("no microphone available");
  }
  for (const auto& microphone : TRY_IN("could not list microphones", audio.microphones())) {
    if (microphone.name == *wanted) return microphone;
  }
  return fail("microphone not found: {}", *wanted);
}

// What a microphone records, in one channel.
struct Recording {
  std::unique_ptr<platform::InputStream> stream;
  std::shared_ptr<Buffers> buffers;
  Context failed;  // ended with the device's error
  double rate = 0;
};

Result<Recording> openMicrophone(platform::Audio& audio, const std::optional<std::string>& wanted) {
  auto microphone = TRY(findMicrophone(audio, wanted));
  // With no practical bound, the device's callback needn't wait or drop sound while an upload is
  // slow.
  Recording recording{.buffers = std::make_shared<Buffers>(SIZE_MAX), .rate = microphone.rate};
  // The callbacks hold handles of their own, not `recording` itself, which is handed to the caller
  // while they go on.
  auto onSamples = [buffers = recording.buffers, channels = microphone.channels](std::span<const float> samples) {
    buffers->offer(toMono(samples, channels));
  };
  auto onFailure = [failed = recording.failed](const std::string& reason) {
    failed.cancel(Error("audio stream error: " + reason));
  };
  recording.stream = TRY_IN("audio stream open failed", audio.open(microphone, onSamples, onFailure));
  TRY_IN("audio stream could not start", recording.stream->start());
  return recording;
}

}  // namespace

void CaptureStartArgs::readJSON(json::Reader& reader) {
  std::set<std::string_view> given;
  reader.readObject([&](std::string_view name) {
    auto takes = [&](std::string_view key, std::string_view alias, auto& value, bool required) {
      if (name != key && name != alias) return false;
      // Kept under the snake-case key, so `session_id` next to `sessionId` is a duplicate too.
      if (!given.insert(key).second) reader.fail(fmt::format("duplicate field `{}`", key));
      if (required && reader.peek() == 'n') reader.fail(fmt::format("`{}` must not be null", key));
      reader.read(value);
      return true;
    };
    bool known = takes("port", "port", port, true) || takes("session_id", "sessionId", sessionID, true) ||
                 takes("pin", "pin", pin, true) || takes("channels", "channels", channels, true) ||
                 takes("mic_device_id", "micDeviceId", microphone, false) ||
                 takes("include_system", "includeSystem", includeSystem, true);
    // An unknown member's value still has to be read past to reach the next name.
    if (!known) reader.skip();
  });
  for (std::string_view key : {"port", "session_id", "pin", "channels"}) {
    if (!given.contains(key)) reader.fail(fmt::format("missing field `{}`", key));
  }
}

// Gives the positions of `mic` in the list, which are the channel numbers sent with the sound.
// With system sound off, `system` is skipped but keeps its place: ["system", "mic"] gives {1}. The
// limit of 255 keeps each position within a byte.
Result<std::vector<std::uint8_t>> captureSources(const CaptureStartArgs& args) {
  if (args.channels.empty()) return fail("select at least one audio channel");
  if (args.channels.size() > 255) return fail("too many audio channels");
  std::vector<std::uint8_t> sources;
  for (std::size_t i = 0; i < args.channels.size(); ++i) {
    const auto& channel = args.channels[i];
    if (channel == "mic") {
      sources.push_back(std::uint8_t(i));
    } else if (channel != "system") {
      return fail("unknown capture channel: {}", channel);
    } else if (args.includeSystem) {
      return fail("system audio capture is only available on Windows");
    }
  }
  if (sources.empty()) return fail("no audio sources selected");
  return sources;
}

// What the recording thread needs. It may outlive the session, as a device may hang for ever.
struct CaptureSession::Shared {
  platform::Audio& audio;
  const CaptureStartArgs args;
  const std::vector<std::uint8_t> channels;  // that the microphone is sent as
  const OnStatus onStatus;
  const Duration longestGap;
  const std::shared_ptr<CaptureUpload> upload;
  // Room for the one result, so run() can leave it even when start() has given up waiting.
  Queue<Result<>> started{1};

  Event stopping;

  void run();
  Result<> record(Recording& recording);
  Result<> send(const std::vector<std::int16_t>& frame);
  void fail(const Error& error);
};

void CaptureSession::Shared::run() {
  auto recording = openMicrophone(audio, args.microphone);
  // Comes before `started`, so "recording" has been reported by the time start() returns. Once a
  // start has given up and set `stopping`, it is held back.
  if (recording && !stopping.isSet()) onStatus({.state = "recording", .channels = args.channels});
  started.offer(recording ? Result<>() : pelora::fail(recording.error()));
  if (!recording) return;
  if (auto recorded = record(*recording); !recorded) fail(recorded.error());
}

// Sends sound until the session stops; what has been recorded by then still goes out.
Result<> CaptureSession::Shared::record(Recording& recording) {
  LinearResampler resampler(recording.rate);
  std::vector<std::int16_t> pending;
  auto heard = recording.failed.endingWith(stopping);
  auto next = [&] { return recording.buffers->pop(heard.within(longestGap / 2)); };
  while (!stopping.isSet()) {
    auto buffer = next();
    if (!buffer) buffer = next();  // a computer that was asleep wakes up with the first time over
    // Both waits were empty with neither a stop nor a device error: with a longest gap of 10 s,
    // two waits of 5 s.
    if (!buffer && !heard.ended()) return pelora::fail("the microphone gives no more sound");
    if (!buffer) break;
    resampler.resample(*buffer, pending);
    // With 9000 samples pending, two frames go out and 1000 samples wait for the next buffer.
    while (pending.size() >= frameSize) {
      TRY(send({pending.begin(), pending.begin() + frameSize}));
      pending.erase(pending.begin(), pending.begin() + frameSize);
    }
  }
  // The loop was left without a stop, so the device's error ended it.
  if (!stopping.isSet()) return pelora::fail(recording.failed.cause());
  // Closed before the queue is emptied, so that no new buffers come in meanwhile.
  recording.stream.reset();
  while (auto buffer = recording.buffers->poll()) resampler.resample(*buffer, pending);
  return pending.empty() ? Result<>() : send(pending);
}

Result<> CaptureSession::Shared::send(const std::vector<std::int16_t>& frame) {
  for (auto channel : channels) TRY(upload->sendAudioFrame(channel, frame));
  return {};
}

void CaptureSession::Shared::fail(const Error& error) {
  if (stopping.isSet()) return;
  // Set before the status goes out, so that a page can start anew as soon as it reads "error".
  stopping.set();
  upload->finish();
  onStatus({.state = "error", .error = error.text(), .channels = args.channels});
}

Result<std::unique_ptr<CaptureSession>> CaptureSession::start(const Context& context, platform::Audio& audio,
                                                              const CaptureStartArgs& args,
                                                              const std::vector<std::uint8_t>& channels,
                                                              OnStatus onStatus, Duration longestGap) {
  auto upload = TRY(CaptureUpload::open(context, args.port, args.sessionID, args.pin));
  auto shared = std::shared_ptr<Shared>(new Shared{.audio = audio,
                                                   .args = args,
                                                   .channels = channels,
                                                   .onStatus = std::move(onStatus),
                                                   .longestGap = longestGap,
                                                   .upload = std::move(upload)});
  // Exists before the thread starts, so each early return below runs the destructor, which stops
  // the thread and closes the upload.
  std::unique_ptr<CaptureSession> session(new CaptureSession(shared));
  TRY(session->thread_->start("capture", [shared](const Context&) { shared->run(); }));
  auto started = shared->started.pop(context.within(10s));
  if (!started) return fail("audio device did not start in time");
  TRY(*started);
  return session;
}

CaptureSession::~CaptureSession() {
  // The order matters: the stop lets record() send what is left, for which the upload must stay
  // open until the thread has ended or 5 s are over.
  shared_->stopping.set();
  bool ended = thread_->finish(Context().within(5s));
  // Destroying it would wait for the hung thread, which goes on with its own hold on Shared.
  if (!ended) (void)thread_.release();
  shared_->upload->finish();
  shared_->upload->close();
}

bool CaptureSession::isLive() const { return !shared_->stopping.isSet(); }

}  // namespace pelora::shell

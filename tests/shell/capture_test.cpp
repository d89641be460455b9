/*
 * Follows sound from a scripted microphone to a fake transcription service. On the way samples are
 * reduced to one channel, brought to 16000 a second and sent in frames over a WebSocket; the two
 * conversions are also tested alone. The service queues the address it was called with, then the
 * messages, then "closed", so a test has to take them in that order with next(). The shell's own
 * view of the recording arrives separately, as capture-state events.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "base/queue.h"
#include "fakes/patience.h"
#include "http/server.h"
#include "http/web_socket.h"
#include "shell/capture/samples.h"
#include "shell/capture/session.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using testing::ElementsAre;

// Gives the resampler one sample per call, so it has to keep its position and the previous sample
// from one call to the next.
std::vector<std::int16_t> resampled(double rate, const std::vector<float>& samples) {
  LinearResampler resampler(rate);
  std::vector<std::int16_t> all;
  for (auto sample : samples) resampler.resample({sample}, all);  // across buffers
  return all;
}

TEST(Resampler, InterpolatesBetweenTheDevicesSamples) {
  // At 48000 every third sample is taken: 0.1 * 32767 is 3276.7 and becomes 3277. At 8000 a value
  // is added halfway between two, so 0 and 0.5 have 0.25 between them, which is 8192. Values
  // beyond 1 are cut to the limit, and one that isn't a number becomes silence.
  EXPECT_THAT(resampled(48000, {0.1f, 9, 9, 0.2f, 9, 9, 0.5f}), ElementsAre(3277, 6553, 16384));
  EXPECT_THAT(resampled(8000, {0, 0.5f, 1}), ElementsAre(0, 8192, 16384, 24575, 32767));
  EXPECT_THAT(resampled(16000, {-1, -2, 2, std::nanf("")}), ElementsAre(-32767, -32767, 32767, 0));
  EXPECT_EQ(resampled(44100, std::vector<float>(44100, 0)).size(), 16000u);
}

TEST(MonoConversion, TakesTheMeanOfAllChannels) {
  // Channels alternate in the buffer: 0.5 and -0.5 give 0, then 1.0 and 0.5 give 0.75.
  EXPECT_THAT(toMono(std::vector{0.5f, -0.5f, 1.0f, 0.5f}, 2), ElementsAre(0, 0.75f));
}

// A transcription that takes down what it is sent.
struct FakeTranscription {
  Queue<std::string> heard{1000};
  http::Server server{[this](http::Request& request, http::ResponseWriter& reply) {
    heard.offer(fmt::format("{}?{}", request.path, request.query));
    auto socket = http::WebSocket::accept(request, reply);
    while (auto message = (*socket)->read(request.context)) heard.offer(std::move(message->data));
    heard.offer("closed");
  }};

  FakeTranscription() { EXPECT_TRUE(server.listen()); }
  // If nothing comes in time the result is a word that no test expects, so the comparison fails
  // instead of the test hanging.
  std::string next() { return heard.pop(fakes::patience()).value_or("nothing"); }
};

class Capture : public testing::Test {
 protected:
  // Both texts are put into the JSON as they are, so further members have to begin with a comma.
  std::string start(std::string_view channels = R"(["system","mic"])", std::string_view more = "") {
    return running.invoke("capture_start",
                          fmt::format(R"({{"args":{{"port":{},"sessionId":"a b/é","pin":"1&2","channels":{}{}}}}})",
                                      transcription.server.port(), channels, more));
  }

  // The shell comes last of these members because its setup uses the microphone, and so that it
  // ends while the service is still there.
  std::shared_ptr<platform::ScriptedMicrophone> microphone = std::make_shared<platform::ScriptedMicrophone>("Built-in");
  FakeTranscription transcription;
  RunningShell running{[&](auto& desktop) { desktop.audio.inputs = {microphone}; }};
};

TEST_F(Capture, SendsFramesOfAQuarterSecondAndWhatIsLeftAtTheEnd) {
  microphone->config = {.name = "Built-in", .rate = 16000, .channels = 2};
  running.listen("capture-state");
  ASSERT_EQ(start(), "null");
  EXPECT_EQ(running.awaitEvent("capture-state"), R"({"state":"recording","error":null,"channels":["system","mic"]})");
  EXPECT_EQ(start(), "error: capture is already running");
  // The session and pin are escaped, or the & in the pin would start another parameter. The é
  // becomes two bytes in UTF-8.
  EXPECT_EQ(transcription.next(), "/transcribe/ingest?session=a%20b%2F%C3%A9&pin=1%262");

  // Two channels of 4001 samples make 4001 after mixing. A frame takes 4000, a quarter of a
  // second, in two bytes each after one leading byte: 8001 in all. One sample is left over for the
  // end.
  std::vector<float> samples(2 * 4001, 0.5f);
  ASSERT_TRUE(microphone->play(samples));
  auto frame = transcription.next();
  EXPECT_EQ(frame.size(), 8001u);
  // 0.5 becomes 16384, or 0x4000, with the low byte first. The length is given because the text
  // contains zero bytes.
  EXPECT_EQ(frame.substr(0, 5), std::string("\x01\x00\x40\x00\x40", 5));
  EXPECT_EQ(running.invoke("capture_stop"), "null");
  // Stopping sends the sample that was left, 1 + 2 bytes, before the word "end".
  EXPECT_EQ(transcription.next(), std::string("\x01\x00\x40", 3));
  EXPECT_EQ(transcription.next(), "end");
  EXPECT_EQ(transcription.next(), "closed");
  EXPECT_EQ(running.awaitEvent("capture-state"), R"({"state":"idle","error":null,"channels":[]})");
}

TEST_F(Capture, TellsWhenAMicrophoneFails) {
  running.listen("capture-state");
  ASSERT_EQ(start(R"(["mic","mic"])"), "null");
  // Takes the event for "recording" out of the way, so that the next one is about the failure.
  running.awaitEvent("capture-state");
  ASSERT_TRUE(microphone->fail("unplugged"));
  const std::string failed = R"({"state":"error","error":"audio stream error: unplugged","channels":["mic","mic"]})";
  EXPECT_EQ(running.awaitEvent("capture-state"), failed);
  EXPECT_EQ(running.invoke("capture_status"), failed);
  transcription.next();
  EXPECT_EQ(transcription.next(), "end");
  // A failed capture doesn't count as running, so a new one can start without capture_stop.
  EXPECT_EQ(start(), "null");
}

TEST(CaptureSession, EndsWhenAMicrophoneGivesNoMoreSound) {
  FakeTranscription transcription;
  platform::ScriptedAudio audio;
  audio.inputs = {std::make_shared<platform::ScriptedMicrophone>("Built-in")};
  Queue<std::string> told{10};
  auto tell = [&](const CaptureStatus& status) { told.offer(status.error.value_or(status.state)); };
  CaptureStartArgs args{.port = transcription.server.port(), .channels = {"mic"}};
  // The session is started directly here to pass 1ms as the last argument. No sound is ever
  // played, so it soon gives up.
  auto session = CaptureSession::start(fakes::patience(), audio, args, {0}, tell, 1ms);
  ASSERT_TRUE(session) << session.error().text();
  EXPECT_EQ(told.pop(fakes::patience()), "recording");
  EXPECT_EQ(told.pop(fakes::patience()), "the microphone gives no more sound");
  transcription.next();
  EXPECT_EQ(transcription.next(), "end");
  EXPECT_FALSE((*session)->isLive());
}

TEST_F(Capture, SaysWhyItCannotStart) {
  // start() already sends sessionId, and session_id is another spelling of the same field, hence
  // the duplicate. Asking for the system channel alone selects no source unless include_system is
  // set as well.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"[]", "", "error: select at least one audio channel"},
      {R"(["Mic"])", "", "error: unknown capture channel: Mic"},
      {R"(["system"])", "", "error: no audio sources selected"},
      {R"(["system"])", R"(,"include_system":true)", "error: system audio capture is only available on Windows"},
      {R"(["mic"])", R"(,"micDeviceId":"Other")", "error: microphone not found: Other"},
      {R"(["mic"])", R"(,"session_id":"x")",
       "error: invalid args `args` for command `capture_start`: duplicate field `session_id`"},
  };
  for (auto [channels, more, expected] : cases) {
    EXPECT_THAT(start(channels, more), testing::StartsWith(expected));
  }
  // Ports end at 65535, so this one is refused while the arguments are read, before any
  // connection.
  EXPECT_THAT(running.invoke("capture_start", R"({"args":{"port":70000}})"), testing::HasSubstr("out of range"));
  EXPECT_THAT(running.invoke("capture_start", R"({"args":{"port":1,"session_id":"","pin":"","channels":["mic"]}})"),
              testing::StartsWith("error: could not reach the local transcription service: "));
  microphone->startFailure = "busy";
  EXPECT_EQ(start(), "error: audio stream could not start: busy");
  // A start that fails leaves the state idle, unlike a failure during recording, which stays
  // visible as an error.
  EXPECT_EQ(running.invoke("capture_status"), R"({"state":"idle","error":null,"channels":[]})");
}

TEST_F(Capture, ListsMicrophones) {
  EXPECT_EQ(running.invoke("capture_list_devices"),
            R"({"inputs":[{"id":"Built-in","name":"Built-in","default":true}],"loopback_supported":false})");
}

}  // namespace
}  // namespace pelora::shell

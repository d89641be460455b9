#include "platform/portaudio/audio.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/queue.h"
#include "fakes/folder.h"
#include "fakes/patience.h"

namespace pelora::platform::portaudio {
namespace {

// A microphone whose sound is a file.
struct AudioCapture : testing::Test {
  fakes::Folder home;
  std::vector<float> sound = std::vector<float>(20000);

  void SetUp() override {
    for (std::size_t i = 0; i < sound.size(); ++i) sound[i] = float(i) / float(sound.size());
    fs::current_path(home.path());  // ALSA would take a path with blanks for several
    ASSERT_TRUE(files::create("sound", {reinterpret_cast<const char*>(sound.data()), sound.size() * sizeof(float)}));
    // In place of the system's settings, by which sound servers that happen to be installed would be asked.
    ASSERT_TRUE(files::create("alsa.conf",
                              "pcm.null { type null }\n"
                              "pcm.default { type file slave.pcm null file /dev/null infile sound format raw }"));
    ::setenv("ALSA_CONFIG_PATH", "alsa.conf", true);
  }
};

TEST_F(AudioCapture, HandsOutWhatTheMicrophoneHears) {
  Audio audio;
  auto microphone = audio.defaultMicrophone();
  ASSERT_TRUE(microphone) << microphone.error().text();
  EXPECT_EQ(microphone->name, "default");
  EXPECT_EQ(microphone->channels, 2);

  Queue<std::vector<float>> buffers(1000);
  auto onSamples = [&](std::span<const float> samples) { buffers.offer({samples.begin(), samples.end()}); };
  auto stream = audio.open(*microphone, onSamples, [](std::string) {});
  ASSERT_TRUE(stream) << stream.error().text();
  EXPECT_TRUE(audio.microphones()) << "looking for devices must not end the stream";
  ASSERT_TRUE((*stream)->start());

  std::vector<float> heard;
  while (heard.size() < sound.size()) {
    auto buffer = buffers.pop(fakes::patience());
    ASSERT_TRUE(buffer);
    heard.insert(heard.end(), buffer->begin(), buffer->end());
  }
  heard.resize(sound.size());
  EXPECT_EQ(heard, sound);
}

}  // namespace
}  // namespace pelora::platform::portaudio

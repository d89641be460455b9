/*
 * Plays sounds of constant level into a SpeechSegmenter, piece after piece, and compares the
 * utterances that feed cuts on the way and those that flush gives at the end. One segmenter takes
 * all pieces of a case, so a pause may be spread over several of them. The last test checks the
 * bytes of a WAV file.
 */
#include "models/speech_segmenter.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using testing::ElementsAreArray;

namespace pelora::models {
namespace {

Samples sound(int milliseconds, std::int16_t level) { return Samples(std::size_t(milliseconds) * 16, level); }

TEST(SpeechSegmenter, CutsWhereSomebodyPauses) {
  // A level counts by its size, not its sign, and against what came before: 499 all along is a
  // fan, while 60 after 600 ms of 5 is a voice.
  constexpr std::int16_t loud = 3000, quiet = 499, justLoud = -500, farAway = 60;
  // A cut falls at 8000 ms at the latest, but in the middle of an earlier dip if there is one:
  // quiet from 7000 to 7050 gives 7025. Otherwise 600 quiet milliseconds end an utterance, once it
  // is 1200 long.
  const struct {
    const char* what;
    std::vector<std::pair<int, std::int16_t>> fed;  // milliseconds and level
    std::vector<std::string> cut, left;
  } cases[] = {
      {"a long speech", {{7999, loud}, {8002, loud}}, {"0-8000", "8000-16000"}, {"16000-16001"}},
      {"a long sentence", {{7000, loud}, {50, quiet}, {1000, loud}}, {"0-7025"}, {"7025-8050"}},
      {"a pause", {{500, loud}, {690, 0}, {10, 0}, {100, loud}}, {"0-1200"}, {"1200-1300"}},
      {"a short pause", {{1000, loud}, {599, quiet}}, {}, {"0-1599"}},
      {"a word, then a pause", {{2000, loud}, {595, quiet}, {5, quiet}}, {"0-2600"}, {}},
      {"nobody", {{1199, 0}, {1, 0}, {9000, 0}}, {}, {}},
      {"a fan", {{1200, quiet}, {700, quiet}}, {}, {}},
      {"somebody far from the microphone", {{600, 5}, {600, farAway}}, {"0-1200"}, {}},
      {"a quiet voice", {{500, 30}, {200, 200}, {500, 30}, {200, 200}, {600, 20}}, {"0-2000"}, {}},
      {"somebody after a while", {{1200, 0}, {9000, 0}, {100, loud}}, {}, {"9200-10300"}},
      {"just loud enough", {{2000, justLoud}}, {}, {"0-2000"}},
      {"nothing", {}, {}, {}},
  };
  for (const auto& each : cases) {
    SpeechSegmenter segmenter;
    std::vector<std::string> cut, left;
    auto note = [&](std::vector<std::string>& into, const std::vector<Utterance>& utterances) {
      for (const auto& utterance : utterances) {
        into.push_back(fmt::format("{}-{}", utterance.startMs, utterance.endMs));
        EXPECT_EQ(utterance.samples.size(), std::size_t(utterance.endMs - utterance.startMs) * 16) << each.what;
      }
    };
    for (auto [milliseconds, level] : each.fed) note(cut, segmenter.feed(sound(milliseconds, level)));
    note(left, segmenter.flush());
    EXPECT_THAT(cut, ElementsAreArray(each.cut)) << each.what;
    EXPECT_THAT(left, ElementsAreArray(each.left)) << each.what;
  }
}

TEST(SpeechSegmenter, UtterancesBecomeWAVFiles) {
  constexpr char file[] =
      "RIFF\x28\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x80\x3E\0\0\0\x7D\0\0\x02\0\x10\0data\x04\0\0\0\x02\x01\xFE\xFF";
  // The literal contains zeros, so its length is given, less the zero that ends it. The sample
  // 0x102 goes out low byte first.
  EXPECT_EQ(encodeWAV({0x102, -2}), std::string(file, sizeof file - 1));
}

}  // namespace
}  // namespace pelora::models

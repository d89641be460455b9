#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace pelora::models {

// Sound as transcription takes it: 16,000 samples a second of one channel.
using Samples = std::vector<std::int16_t>;

struct Utterance {
  std::int64_t startMs = 0, endMs = 0;  // in the sound of its channel; a pause in sending doesn't count
  Samples samples;
};

// Cuts a channel's sound into utterances: where somebody pauses, at the latest after 8 s. Where nobody speaks there are
// none.
class SpeechSegmenter {
 public:
  std::vector<Utterance> feed(std::span<const std::int16_t> samples);
  std::vector<Utterance> flush();  // what is left, however short

 private:
  void cut(std::size_t size, std::vector<Utterance>& utterances);

  Samples buffer_;
  std::int64_t offset_ = 0;  // of the buffer in the channel, in samples
};

// A whole WAV file.
std::string encodeWAV(const Samples& samples);

}  // namespace pelora::models

#include "models/speech_segmenter.h"

#include <algorithm>
#include <string_view>

namespace pelora::models {

namespace {

constexpr std::int64_t rate = 16'000;  // a second

constexpr std::size_t leastWithPause = rate * 12 / 10, longest = rate * 8;
constexpr std::size_t frame = rate / 100, shortestPause = 60 * frame;

// By its energy; speech begins at a root mean square of 500.
bool isSilent(std::span<const std::int16_t> samples) {
  std::int64_t squares = 0;
  for (std::int64_t sample : samples) squares += sample * sample;
  return squares < std::int64_t(samples.size()) * 500 * 500;
}

std::string littleEndian(std::uint32_t number, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, number >>= 8) text += char(number & 0xFF);
  return text;
}

}  // namespace

// Looks at the last sound first: while somebody speaks, one frame tells.
bool isPause(std::span<const std::int16_t> samples) {
  for (; samples.size() >= frame; samples = samples.first(samples.size() - frame)) {
    if (!isSilent(samples.last(frame))) return false;
  }
  return true;
}

std::vector<Utterance> SpeechSegmenter::feed(std::span<const std::int16_t> samples) {
  buffer_.insert(buffer_.end(), samples.begin(), samples.end());
  std::vector<Utterance> utterances;
  while (buffer_.size() >= longest) utterances.push_back(cut(longest));
  if (buffer_.size() >= leastWithPause && isPause(std::span(buffer_).last(shortestPause))) {
    utterances.push_back(cut(buffer_.size()));
  }
  return utterances;
}

std::vector<Utterance> SpeechSegmenter::flush() {
  std::vector<Utterance> utterances;
  if (!buffer_.empty()) utterances.push_back(cut(buffer_.size()));
  return utterances;
}

Utterance SpeechSegmenter::cut(std::size_t size) {
  auto end = buffer_.begin() + std::ptrdiff_t(size);
  auto toMs = [](std::int64_t samples) { return samples * 1000 / rate; };
  Utterance utterance{toMs(offset_), toMs(offset_ + std::int64_t(size)), Samples(buffer_.begin(), end)};
  buffer_.erase(buffer_.begin(), end);
  offset_ += std::int64_t(size);
  return utterance;
}

std::string encodeWAV(const Samples& samples) {
  const auto bytes = std::uint32_t(samples.size() * 2);
  auto file = "RIFF" + littleEndian(36 + bytes, 4) + "WAVEfmt " + littleEndian(16, 4);
  file += littleEndian(1, 2) + littleEndian(1, 2);  // PCM, one channel
  file += littleEndian(rate, 4) + littleEndian(rate * 2, 4) + littleEndian(2, 2) + littleEndian(16, 2);
  file += "data" + littleEndian(bytes, 4);
  file.reserve(file.size() + bytes);
  for (auto sample : samples) file += {char(sample & 0xFF), char(sample >> 8 & 0xFF)};
  return file;
}

}  // namespace pelora::models

#include "models/speech_segmenter.h"

#include <algorithm>

namespace pelora::models {

namespace {

constexpr std::int64_t rate = 16'000;  // a second

constexpr std::size_t syllable = rate / 10;
constexpr std::size_t leastWithPause = 12 * syllable, shortestPause = 6 * syllable, longest = 80 * syllable;

// The mean square. Speech mostly reaches `loud`; what stays below `faint` is no sound.
constexpr std::int64_t loud = 500 * 500, faint = 10 * 10;
std::int64_t powerOf(std::span<const std::int16_t> samples) {
  std::int64_t squares = 0;
  for (std::int64_t sample : samples) squares += sample * sample;
  return squares / std::int64_t(samples.size());
}

// Quiet microphones hardly make a voice loud, but from one syllable to another it rises and falls by more than 6 dB.
// The noise of a room doesn't.
bool isSpoken(std::span<const std::int16_t> samples) {
  auto quietest = loud, loudest = std::int64_t(0);
  for (std::size_t at = 0; at < samples.size(); at += syllable) {
    auto size = std::min(syllable, samples.size() - at);
    auto power = powerOf(samples.subspan(at, size));
    loudest = std::max(loudest, power);
    if (size == syllable) quietest = std::min(quietest, power);
  }
  return loudest >= loud || loudest > 4 * std::max(quietest, faint);
}

// Amid the quietest half syllable of the last two seconds: there the speaker is most likely between two words.
std::size_t endOfWord(std::span<const std::int16_t> samples) {
  constexpr auto half = syllable / 2;
  auto end = samples.size();
  auto powerBefore = [&](std::size_t place) { return powerOf(samples.first(place).last(half)); };
  for (auto at = end; at > samples.size() - 20 * syllable; at -= half / 2) {
    if (powerBefore(at) < powerBefore(end)) end = at;
  }
  return end == samples.size() ? end : end - half / 2;
}

std::string littleEndian(std::uint32_t number, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, number >>= 8) text += char(number & 0xFF);
  return text;
}

}  // namespace

std::vector<Utterance> SpeechSegmenter::feed(std::span<const std::int16_t> samples) {
  buffer_.insert(buffer_.end(), samples.begin(), samples.end());
  std::vector<Utterance> utterances;
  while (buffer_.size() >= longest) cut(endOfWord(std::span(buffer_).first(longest)), utterances);
  if (buffer_.size() >= leastWithPause && !isSpoken(std::span(buffer_).last(shortestPause))) {
    cut(buffer_.size(), utterances);
  }
  return utterances;
}

std::vector<Utterance> SpeechSegmenter::flush() {
  std::vector<Utterance> utterances;
  cut(buffer_.size(), utterances);
  return utterances;
}

void SpeechSegmenter::cut(std::size_t size, std::vector<Utterance>& utterances) {
  auto end = buffer_.begin() + std::ptrdiff_t(size);
  auto toMs = [](std::int64_t samples) { return samples * 1000 / rate; };
  if (isSpoken(std::span(buffer_).first(size))) {
    utterances.push_back({toMs(offset_), toMs(offset_ + std::int64_t(size)), Samples(buffer_.begin(), end)});
  }
  buffer_.erase(buffer_.begin(), end);
  offset_ += std::int64_t(size);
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

/*
 * Turns a device's interleaved floats into mono 16-bit samples at 16 kHz, by averaging the
 * channels and interpolating linearly between neighbours.
 */
#include "shell/capture/samples.h"

#include <cmath>
#include <numeric>

namespace pelora::shell {

namespace {

std::int16_t toInteger(float value) {
  if (std::isnan(value)) return 0;
  return std::int16_t(std::round(std::clamp(value, -1.0f, 1.0f) * 32767));
}

}  // namespace

std::vector<float> toMono(std::span<const float> samples, int channels) {
  std::vector<float> mono;
  mono.reserve(samples.size() / std::size_t(channels));
  // The size must be a multiple of `channels`, or the step would pass the end.
  for (auto next = samples.begin(); next != samples.end(); next += channels) {
    mono.push_back(std::accumulate(next, next + channels, 0.0f) / float(channels));
  }
  return mono;
}

void LinearResampler::resample(const std::vector<float>& samples, std::vector<std::int16_t>& into) {
  for (float sample : samples) {
    if (!primed_) {
      primed_ = true;
      into.push_back(toInteger(sample));
      position_ = ratio_;
    } else {
      // At 48,000 a second the ratio is 3: after an output the position falls 3, 2, 1, so each
      // third sample comes out. At 8,000 it is 0.5, giving two outputs for each further input.
      for (; position_ <= 1; position_ += ratio_)
        into.push_back(toInteger(float(position_) * (sample - last_) + last_));
      position_ -= 1;
    }
    last_ = sample;
  }
}

}  // namespace pelora::shell

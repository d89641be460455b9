#include "shell/capture/samples.h"

#include <cmath>

namespace pelora::shell {

namespace {

float toFloat(std::int8_t sample) { return float(sample) / 128; }
float toFloat(std::int16_t sample) { return float(sample) / 32768; }
float toFloat(std::int32_t sample) { return float(sample) / 2147483648.0f; }
float toFloat(std::uint8_t sample) { return float(sample - 128) / 128; }
float toFloat(std::uint16_t sample) { return float(sample - 32768) / 32768; }
float toFloat(float sample) { return sample; }
float toFloat(double sample) { return float(sample); }

template <class Sample>
std::vector<float> toMono(const void* samples, std::size_t count, int channels) {
  auto next = static_cast<const Sample*>(samples);
  auto width = std::size_t(std::max(channels, 1));
  std::vector<float> mono;
  mono.reserve(count / width + 1);
  for (std::size_t left = count; left > 0;) {
    auto group = std::min(width, left);
    float sum = 0;
    for (std::size_t i = 0; i < group; ++i) sum += toFloat(*next++);
    mono.push_back(sum / float(group));
    left -= group;
  }
  return mono;
}

std::int16_t toInteger(float value) {
  if (std::isnan(value)) return 0;
  return std::int16_t(std::round(std::clamp(value, -1.0f, 1.0f) * 32767));
}

}  // namespace

MonoConversion monoConversion(platform::SampleFormat format) {
  using enum platform::SampleFormat;
  switch (format) {
    case i8: return toMono<std::int8_t>;
    case i16: return toMono<std::int16_t>;
    case i32: return toMono<std::int32_t>;
    case u8: return toMono<std::uint8_t>;
    case u16: return toMono<std::uint16_t>;
    case f32: return toMono<float>;
    case f64: return toMono<double>;
    case other: break;
  }
  return nullptr;
}

void LinearResampler::resample(const std::vector<float>& samples, std::vector<std::int16_t>& into) {
  for (float sample : samples) {
    if (!primed_) {
      primed_ = true;
      into.push_back(toInteger(sample));
      position_ = ratio_;
    } else {
      for (; position_ <= 1; position_ += ratio_)
        into.push_back(toInteger(float(position_) * (sample - last_) + last_));
      position_ -= 1;
    }
    last_ = sample;
  }
}

}  // namespace pelora::shell

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace pelora::shell {

// One channel: the mean of all. The samples of one moment stand together.
std::vector<float> toMono(std::span<const float> samples, int channels);

// Brings a device's samples to 16,000 a second, as 16-bit numbers. Goes on across buffers.
class LinearResampler {
 public:
  explicit LinearResampler(double deviceRate) : ratio_(std::max(deviceRate, 1.0) / 16000.0) {}

  void resample(const std::vector<float>& samples, std::vector<std::int16_t>& into);

 private:
  const double ratio_;
  double position_ = 0;  // of the next output, counted in input samples from the last one
  float last_ = 0;
  bool primed_ = false;
};

}  // namespace pelora::shell

#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

struct Microphone {
  std::string name;
  double rate = 0;  // samples a second, of each channel
  int channels = 0;
};

// Stops and drops both handlers when destroyed.
class InputStream {
 public:
  virtual ~InputStream() = default;
  virtual Result<> start() = 0;
};

// Everything here may be called on any thread; handlers run on the device's own.
class Audio {
 public:
  virtual ~Audio() = default;

  virtual Result<std::vector<Microphone>> microphones() = 0;
  virtual Result<Microphone> defaultMicrophone() = 0;

  // Samples go from -1 to 1. Those of one moment stand together, one for each channel.
  virtual Result<std::unique_ptr<InputStream>> open(const Microphone& microphone,
                                                    std::function<void(std::span<const float> samples)> onSamples,
                                                    std::function<void(std::string reason)> onFailure) = 0;
};

}  // namespace pelora::platform

#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

enum class SampleFormat { i8, i16, i32, u8, u16, f32, f64, other };

struct InputConfig {
  double rate = 0;
  int channels = 0;
  SampleFormat format = SampleFormat::f32;
  std::string formatName;
};

// Stops and drops both handlers when destroyed.
class InputStream {
 public:
  virtual ~InputStream() = default;
  virtual Result<> start() = 0;
};

// Everything here may be called on any thread; handlers run on the device's own.
class AudioDevice {
 public:
  virtual ~AudioDevice() = default;

  virtual Result<std::string> name() const = 0;
  virtual bool offersInput() const = 0;
  virtual Result<InputConfig> defaultInput() const = 0;
  virtual Result<std::unique_ptr<InputStream>> open(
      const InputConfig& config, std::function<void(const void* samples, std::size_t count)> onSamples,
      std::function<void(std::string reason)> onFailure) = 0;
};

class Audio {
 public:
  virtual ~Audio() = default;

  virtual Result<std::vector<std::shared_ptr<AudioDevice>>> devices() = 0;
  virtual Result<std::shared_ptr<AudioDevice>> defaultInput() = 0;
};

}  // namespace pelora::platform

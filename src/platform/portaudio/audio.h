#pragma once

#include "platform/audio.h"

namespace pelora::platform::portaudio {

// Costs nothing before it is first asked.
class Audio final : public platform::Audio {
 public:
  Result<std::vector<std::shared_ptr<AudioDevice>>> devices() override;
  Result<std::shared_ptr<AudioDevice>> defaultInput() override;
};

}  // namespace pelora::platform::portaudio

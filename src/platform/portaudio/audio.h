/*
 * The class has no fields: whether PortAudio is started and how many streams are open is kept in
 * globals of audio.cpp, behind one mutex, so its objects share it.
 */
#pragma once

#include "platform/audio.h"

namespace pelora::platform::portaudio {

// Costs nothing before it is first asked.
class Audio final : public platform::Audio {
 public:
  Result<std::vector<Microphone>> microphones() override;
  Result<Microphone> defaultMicrophone() override;
  Result<std::unique_ptr<InputStream>> open(const Microphone& microphone,
                                            std::function<void(std::span<const float>)> onSamples,
                                            std::function<void(std::string)> onFailure) override;
};

}  // namespace pelora::platform::portaudio

#include "bridge/bridge.h"

#include "bridge/generations.h"

namespace pelora {

Bridge::Bridge(Parts parts)
    : parts_(std::move(parts)),
      generations_(std::make_unique<GenerationRegistry>()),
      shutdownRequested_(parts_.context.child()),
      tasks_(parts_.context) {}

Bridge::~Bridge() = default;

}  // namespace pelora

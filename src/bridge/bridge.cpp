/*
 * Builds and destroys the bridge here, where GenerationRegistry is a complete type, as its
 * unique_ptr needs.
 */
#include "bridge/bridge.h"

#include "bridge/generations.h"

namespace pelora {

Bridge::Bridge(Parts parts)
    : parts_(std::move(parts)),
      generations_(std::make_unique<GenerationRegistry>()),
      shutdownRequested_(Event::atLatestWith(parts_.context)),
      tasks_(parts_.context) {}

Bridge::~Bridge() = default;

}  // namespace pelora

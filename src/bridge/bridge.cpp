#include "bridge/bridge.h"

namespace pelora {

Bridge::Bridge(Parts parts)
    : parts_(std::move(parts)), shutdownRequested_(parts_.context.child()), tasks_(parts_.context) {}

Bridge::~Bridge() = default;

void Bridge::onShutdown(std::function<void()> stop) {
  {
    std::lock_guard lock(mutex_);
    if (!stopped_) return stops_.push_back(std::move(stop));
  }
  stop();
}

void Bridge::shutdown() {
  std::call_once(shutdownOnce_, [&] {
    std::vector<std::function<void()>> stops;
    {
      std::lock_guard lock(mutex_);
      stopped_ = true;
      stops.swap(stops_);
    }
    for (const auto& stop : stops) stop();
  });
}

void sweepGenerations(Bridge& bridge, const Context& context) {
  while (context.sleep(60s)) bridge.generations().sweep();
}

}  // namespace pelora

#pragma once

#include <atomic>

#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// Says of itself what a test tells it, and does nothing.
class DescribedAdapter : public Adapter {
 public:
  explicit DescribedAdapter(std::string id) {
    instance.id = std::move(id);
    instance.provider = instance.label = instance.runnerID = "any";
    instance.location = "desktop";
    instance.health = {.state = "ready", .checkedAt = Time::now()};
  }
  Result<ProviderInstance> describe(const Context& context) override {
    if (hangs) TRY(context.sleep(1h));
    return instance;
  }
  Result<SessionHandle> start(const Context&, const ExecutionRequest&) override { return SessionHandle(); }
  Result<SessionHandle> resume(const Context&, const ExecutionRequest&) override { return SessionHandle(); }

  ProviderInstance instance;
  std::atomic<bool> hangs = false;  // when it is asked again
};

}  // namespace pelora::runtime

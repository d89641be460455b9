#include "runtime/built_in_adapters.h"

#include "models/models.h"

namespace pelora::runtime {

Result<> addBuiltInAdapters(AdapterRegistry& registry, const Context& context, models::Models& models) {
  auto runnerID = "desktop:" + models.bridge().device().installID();
  TRY(registry.add(context, newCloudCompletionAdapter(models.bridge(), runnerID)));
  return registry.add(context, newLocalLlamaAdapter(models, runnerID));
}

}  // namespace pelora::runtime

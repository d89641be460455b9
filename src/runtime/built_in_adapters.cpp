#include "runtime/built_in_adapters.h"

#include "models/models.h"

namespace pelora::runtime {

Result<> addBuiltInAdapters(AdapterRegistry& registry, const Context& context, models::Models& models) {
  TRY(registry.add(context, newCloudCompletionAdapter(models.bridge())));
  return registry.add(context, newLocalLlamaAdapter(models));
}

}  // namespace pelora::runtime

#pragma once

#include <functional>
#include <map>
#include <shared_mutex>

#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// A list of adapters that can be emptied and filled anew while turns use the old ones.
class AdapterRegistry : public Adapters {
 public:
  // Asks the adapter for its description and keeps it under the id there, in the place of an earlier one.
  Result<> add(const Context& context, std::shared_ptr<Adapter> adapter);

  // From now on an unknown id fails at once.
  void complete();

  // Closes all adapters and forgets them. Calls wait for complete() again. Returns the first error.
  Result<> close();

  Result<Provider> resolve(const Context& context, std::string_view instanceID) override;
  Result<std::vector<ProviderInstance>> instances(const Context& context) override;
  void refreshCatalogues(const Context&) override {}

  // Those that are there now.
  std::vector<std::shared_ptr<Adapter>> adapters() const;

 private:
  std::shared_ptr<Adapter> find(const std::string& id) const;

  mutable std::shared_mutex mutex_;
  std::map<std::string, std::shared_ptr<Adapter>> adapters_;
  Context incomplete_;  // ends with complete()
};

}  // namespace pelora::runtime

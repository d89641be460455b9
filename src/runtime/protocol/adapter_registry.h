#pragma once

#include <map>
#include <mutex>

#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// Adapters that can be made anew while turns still use the old ones.
class AdapterRegistry : public Adapters {
 public:
  using ByID = std::map<std::string, std::shared_ptr<Adapter>>;  // by the id of their instance

  // `patience`: how long a list of all waits for those that are expected.
  explicit AdapterRegistry(Duration patience = 2s) : patience_(patience) {}

  // An adapter with this description will be added. Until then it is listed as "updating", so that a slow one holds up
  // nobody.
  void expect(ProviderInstance instance);

  // Asks the adapter for its description and keeps it under the id there, in the place of an earlier one.
  Result<> add(const Context& context, std::shared_ptr<Adapter> adapter);

  // No more will be added: from now on an unknown id fails at once.
  void complete();

  // Forgets all adapters, for others to be added. Calls wait for complete() again. Each ends with the last of its
  // turns: whoever has one keeps its adapter.
  void renew();

  ByID adapters() const;  // those that are there now

  Result<Provider> resolve(const Context& context, std::string_view instanceID) override;
  Result<std::vector<ProviderInstance>> instances(const Context& context) override;
  void refreshCatalogues(const Context&) override {}

 private:
  using Providers = std::map<std::string, Provider>;  // with their first descriptions; without adapter if expected
  // The known providers, as soon as one with this id has its adapter, or no more will be added.
  Result<Providers> await(const Context& context, const std::string& id) const;
  Result<Providers> awaitMost(const Context& context) const;
  void wakeWaiting();

  const Duration patience_;
  mutable std::mutex mutex_;
  Providers providers_;
  bool complete_ = false;
  Event changed_;  // one was added, or all are there
};

}  // namespace pelora::runtime

#include "runtime/protocol/adapter_registry.h"

#include "base/tasks.h"
#include "base/text.h"

namespace pelora::runtime {

Result<> AdapterRegistry::add(const Context& context, std::shared_ptr<Adapter> adapter) {
  if (!adapter) return fail("AI runtime adapter is required");
  auto instance = TRY_IN("describe AI runtime adapter", adapter->describe(context));
  TRY_IN("invalid AI runtime adapter descriptor", validateInstance(instance));
  std::lock_guard lock(mutex_);
  adapters_[instance.id] = std::move(adapter);
  return {};
}

void AdapterRegistry::complete() {
  std::shared_lock lock(mutex_);
  incomplete_.cancel();
}

Result<> AdapterRegistry::close() {
  ByID closing;
  {
    std::lock_guard lock(mutex_);
    closing.swap(adapters_);
    if (incomplete_.ended()) incomplete_ = Context();
  }
  Result<> outcome;
  for (auto& [id, adapter] : closing) {
    auto closed = adapter->close();
    if (outcome && !closed) outcome = closed;
  }
  return outcome;
}

AdapterRegistry::ByID AdapterRegistry::adapters() const {
  std::shared_lock lock(mutex_);
  return adapters_;
}

Result<AdapterRegistry::ByID> AdapterRegistry::completed(const Context& context) const {
  while (true) {
    std::shared_lock lock(mutex_);
    if (incomplete_.ended()) return adapters_;
    auto incomplete = incomplete_;
    lock.unlock();
    if (!incomplete.awaitEnd(context)) return fail(context.cause());
  }
}

Result<Provider> AdapterRegistry::resolve(const Context& context, std::string_view instanceID) {
  std::string id(text::trim(instanceID));
  auto known = adapters();
  if (!known.contains(id)) known = TRY(completed(context));
  auto adapter = known[id];
  if (!adapter) return resourceNotFound();
  auto instance = TRY(adapter->describe(context));
  if (!validateInstance(instance) || instance.id != id) return fail("AI runtime provider descriptor is invalid");
  return Provider{std::move(adapter), std::move(instance)};
}

Result<std::vector<ProviderInstance>> AdapterRegistry::instances(const Context& context) {
  auto known = TRY(completed(context));
  std::vector<Result<ProviderInstance>> described(known.size());
  {
    Tasks tasks(context);  // one after the other they could take a minute
    std::size_t next = 0;
    for (auto& [id, adapter] : known) {
      auto describe = [&adapter = *adapter, &answer = described[next++]](const Context& limit) {
        answer = adapter.describe(limit);
      };
      TRY(tasks.start("describe " + id, describe));
    }
    (void)tasks.finish(Context());  // each ends with the context
  }
  std::vector<ProviderInstance> instances;
  for (auto& one : described) instances.push_back(TRY(std::move(one)));
  return instances;
}

}  // namespace pelora::runtime

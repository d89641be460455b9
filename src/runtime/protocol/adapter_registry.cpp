#include "runtime/protocol/adapter_registry.h"

#include <algorithm>

#include "base/tasks.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::runtime {

namespace {

Result<ProviderInstance> describe(const Context& context, Adapter& adapter, const std::string& id) {
  auto instance = TRY(adapter.describe(context));
  if (!validateInstance(instance) || instance.id != id) return fail("AI runtime provider descriptor is invalid");
  return instance;
}

}  // namespace

void AdapterRegistry::expect(ProviderInstance instance) {
  instance.health = {.state = "updating", .message = "It is being checked", .checkedAt = Time::now()};
  instance.catalogue = ModelCatalogueStatus{.refreshing = true};
  std::lock_guard lock(mutex_);
  auto id = instance.id;
  providers_.try_emplace(std::move(id), Provider{nullptr, std::move(instance)});
}

Result<> AdapterRegistry::add(const Context& context, std::shared_ptr<Adapter> adapter) {
  if (!adapter) return fail("AI runtime adapter is required");
  auto instance = TRY_IN("describe AI runtime adapter", adapter->describe(context));
  TRY_IN("invalid AI runtime adapter descriptor", validateInstance(instance));
  Provider earlier;  // its program ends after the lock does
  std::lock_guard lock(mutex_);
  auto id = instance.id;
  earlier = std::exchange(providers_[id], {std::move(adapter), std::move(instance)});
  wakeWaiting();
  return {};
}

void AdapterRegistry::complete() {
  std::lock_guard lock(mutex_);
  std::erase_if(providers_, [](const auto& each) { return !each.second.adapter; });
  complete_ = true;
  wakeWaiting();
}

void AdapterRegistry::wakeWaiting() { std::exchange(changed_, Event()).set(); }

void AdapterRegistry::renew() {
  Providers earlier;  // their programs end after the lock does
  std::lock_guard lock(mutex_);
  complete_ = false;
  earlier = std::exchange(providers_, {});
}

AdapterRegistry::ByID AdapterRegistry::adapters() const {
  std::lock_guard lock(mutex_);
  ByID adapters;
  for (const auto& [id, provider] : providers_) {
    if (provider.adapter) adapters[id] = provider.adapter;
  }
  return adapters;
}

Result<AdapterRegistry::Providers> AdapterRegistry::await(const Context& context, const std::string& id) const {
  while (true) {
    std::unique_lock lock(mutex_);
    auto found = providers_.find(id);
    if (complete_ || (found != providers_.end() && found->second.adapter)) return providers_;
    auto changed = changed_;
    lock.unlock();
    if (!changed.await(context)) return fail(context.cause());
  }
}

Result<AdapterRegistry::Providers> AdapterRegistry::awaitMost(const Context& context) const {
  if (auto all = await(context.within(patience_), {})) return all;
  {
    std::lock_guard lock(mutex_);
    if (std::any_of(providers_.begin(), providers_.end(), [](const auto& each) { return !each.second.adapter; }))
      return providers_;
  }
  return await(context, {});
}

Result<Provider> AdapterRegistry::resolve(const Context& context, std::string_view instanceID) {
  std::string id(text::trim(instanceID));
  auto adapter = TRY(await(context, id))[id].adapter;
  if (!adapter) return resourceNotFound();
  auto instance = TRY(describe(context, *adapter, id));
  return Provider{std::move(adapter), std::move(instance)};
}

Result<std::vector<ProviderInstance>> AdapterRegistry::instances(const Context& context) {
  auto known = TRY(awaitMost(context));
  {
    Tasks tasks(context);  // one after the other they could take a minute
    for (auto& each : known) {
      if (!each.second.adapter) continue;
      auto describeAgain = [&id = each.first, &provider = each.second](const Context& limit) {
        auto described = describe(limit, *provider.adapter, id);
        if (described) {
          provider.instance = std::move(*described);
        } else {
          auto reason = limit.ended() ? "it doesn't answer" : sanitizeToolDetail(described.error().text());
          provider.instance.health = {.state = "unavailable", .message = reason, .checkedAt = Time::now()};
        }
      };
      TRY(tasks.start("describe " + each.first, describeAgain));
    }
    (void)tasks.finish(Context());  // each ends with the context
  }
  std::vector<ProviderInstance> instances;
  for (auto& [id, provider] : known) instances.push_back(std::move(provider.instance));
  return instances;
}

}  // namespace pelora::runtime

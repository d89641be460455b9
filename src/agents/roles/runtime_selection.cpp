#include "agents/roles/runtime_selection.h"

#include <algorithm>

#include "runtime/store.h"

namespace pelora::agents {

namespace {

using Executor = runtime::LifecycleProfileExecutor;

constexpr std::string_view hostedModels = "cloud-desktop";

bool lifecycleExecutorBlank(const Executor& executor) {
  const auto& [tier, controls, number, key, provider, adapter, runner, location, transport, model, cli, effort] =
      executor;
  auto texts = {&tier, &key, &provider, &adapter, &runner, &location, &transport, &model, &cli, &effort};
  return controls.empty() && !number &&
         std::all_of(texts.begin(), texts.end(), [](const auto* text) { return text::isBlank(*text); });
}

// Whether the service itself calls the wanted model.
bool lifecycleExecutorUsesCloudProxy(const Executor& executor, const runtime::LifecycleProfileDelegation& delegation) {
  return delegation.complete() && executor.providerInstanceID.value_or(0) != 0 && !text::isBlank(executor.model) &&
         text::sameIgnoringCase(text::trim(executor.location), "cloud");
}

bool lifecycleInstanceHasModel(const runtime::ProviderInstance& instance, std::string_view model) {
  const auto& models = instance.models;
  if (models.empty()) return model.empty() || instance.adapterID != "cloud";
  return instance.knowsByFullName(model) ||
         std::any_of(models.begin(), models.end(), [&](const auto& each) { return each.id == model; });
}

bool lifecycleInstanceMatchesExecutor(const runtime::ProviderInstance& instance, const Executor& executor) {
  auto is = [](std::string_view wanted, std::string_view actual) {
    return text::isBlank(wanted) || text::trim(wanted) == actual;
  };
  auto isLike = [](std::string_view wanted, std::string_view actual) {
    return text::isBlank(wanted) || text::sameIgnoringCase(text::trim(wanted), actual);
  };
  auto model = text::trim(executor.model);
  return is(executor.providerInstanceKey, instance.id) && isLike(executor.provider, instance.provider) &&
         isLike(executor.cli, instance.adapterID) && isLike(executor.adapter, instance.adapterID) &&
         isLike(executor.transport, instance.transport) && is(executor.runnerRef, instance.runnerID) &&
         isLike(executor.location, instance.location) && (model.empty() || lifecycleInstanceHasModel(instance, model));
}

Failure nobody() { return fail(errors::notFound, "nobody"); }

Failure unready(const runtime::ProviderInstance& instance) {
  return runtime::notReady(instance, instance.label + " is not ready on this desktop");
}

// Looks among the providers that can work now. They are listed once for a selection, as that may take seconds.
class Search {
 public:
  Search(runtime::Adapters& adapters, const Context& context, const LifecycleRuntimeSelectionRequest& request)
      : adapters_(adapters), context_(context), request_(request) {}

  std::optional<runtime::Provider> find(const Executor& executor, bool byAnother) {
    auto found = look(executor, byAnother);
    if (found) return std::move(*found);
    if (!found.error().is(errors::notFound)) trouble_ = ": " + found.error().text();
    return {};
  }

  const std::string& trouble() const { return trouble_; }  // behind a message; empty without any

 private:
  Result<runtime::Provider> look(const Executor& executor, bool byAnother);
  Result<runtime::Provider> resolve(std::string_view id) {
    return TRY_IN("resolve lifecycle runtime adapter", adapters_.resolve(context_, id));
  }

  runtime::Adapters& adapters_;
  const Context& context_;
  const LifecycleRuntimeSelectionRequest& request_;
  std::vector<runtime::ProviderInstance> instances_;
  std::string trouble_;
};

Result<runtime::Provider> Search::look(const Executor& executor, bool byAnother) {
  const auto& fallback = request_.fallbackProviderInstanceID;
  auto isLeftOut = [&](std::string_view id) { return byAnother && id == fallback; };
  if (lifecycleExecutorUsesCloudProxy(executor, request_.delegation)) {
    if (isLeftOut(hostedModels)) return nobody();
    auto provider = TRY_IN("resolve lifecycle cloud proxy", adapters_.resolve(context_, hostedModels));
    provider.instance.health.state = "ready";  // the delegation takes the place of a sign-in
    provider.instance.models = {{.id = text::trimmed(executor.model)}};
    return provider;
  }
  if (lifecycleExecutorBlank(executor)) {
    if (fallback.empty() || isLeftOut(fallback)) return nobody();
    auto provider = TRY(resolve(fallback));
    if (!provider.instance.ready()) return unready(provider.instance);
    return provider;
  }
  if (instances_.empty()) {
    instances_ = TRY_IN("list lifecycle runtime adapters", adapters_.instances(context_));
  }
  auto fits = [&](const runtime::ProviderInstance& instance) {
    return !isLeftOut(instance.id) && lifecycleInstanceMatchesExecutor(instance, executor);
  };
  auto canWork = [&](const runtime::ProviderInstance& instance) {
    return instance.ready() && instance.capabilities.textOutput && fits(instance);
  };
  auto ready = std::ranges::find_if(instances_, canWork);
  if (ready != instances_.end()) return resolve(ready->id);
  // Soon after the start of the bridge some are still being looked at, which resolve() awaits.
  for (const auto& instance : instances_) {
    if (instance.health.state != "updating" || !fits(instance)) continue;
    auto provider = resolve(instance.id);
    if (provider && canWork(provider->instance)) return provider;
  }
  auto wanted = std::ranges::find_if(instances_, fits);
  return wanted == instances_.end() || wanted->ready() ? nobody() : unready(*wanted);
}

Failure reject(LifecycleStageEvidence& evidence, std::string_view reason, std::string_view trouble = {}) {
  evidence.selectionRejection = reason;
  return fail("{}{}", reason, trouble);
}

struct Choice {
  runtime::Provider provider;
  const Executor& executor;  // that the provider fits
  bool isFallback = false;   // one that the policy approves in the place of the one that was wanted
};

Result<Choice> choose(Search& search, const LifecycleRuntimeSelectionRequest& request,
                      LifecycleStageEvidence& evidence) {
  const auto& profile = request.profile;
  const auto& wanted = profile.effectiveExecutor;
  if (lifecycleExecutorBlank(wanted) && !lifecycleExecutorBlank(profile.requestedExecutor)) {
    auto reason = text::trim(profile.governanceReason);
    return reject(evidence, reason.empty() ? "profile executor was rejected by policy" : reason);
  }
  if (auto provider = search.find(wanted, request.byAnother)) return Choice{std::move(*provider), wanted};
  for (const auto& approved : profile.approvedFallbackExecutors) {
    if (lifecycleExecutorBlank(approved)) continue;
    auto provider = search.find(approved, request.byAnother);
    if (!provider) continue;
    evidence.selectionRejection = "effective executor was unavailable; selected a policy-approved fallback";
    return Choice{std::move(*provider), approved, true};
  }
  if (auto provider = request.byAnother ? search.find(wanted, false) : std::nullopt) {
    evidence.degraded = true;
    evidence.degradedReason = "forced_self_review";
    return Choice{std::move(*provider), wanted};
  }
  return reject(evidence, "no ready lifecycle runtime satisfies the resolved executor", search.trouble());
}

}  // namespace

Result<LifecycleRuntimeSelection> selectLifecycleRuntime(runtime::Adapters& adapters, const Context& context,
                                                         const LifecycleRuntimeSelectionRequest& request,
                                                         LifecycleStageEvidence& evidence) {
  Search search(adapters, context, request);
  auto [provider, executor, isFallback] = TRY(choose(search, request, evidence));
  const auto& instance = provider.instance;
  LifecycleRuntimeSelection selection{.byService = lifecycleExecutorUsesCloudProxy(executor, request.delegation)};
  selection.modelID = text::trim(lifecycleExecutorBlank(executor) ? request.fallbackModelID : executor.model);
  if (isFallback && selection.modelID.empty() && !instance.models.empty()) {
    selection.modelID = instance.models.front().id;
  } else if (!selection.modelID.empty() && !lifecycleInstanceHasModel(instance, selection.modelID)) {
    evidence.selectionRejection =
        fmt::format("{} has no model {} and uses its default", instance.label, text::quote(selection.modelID));
    selection.modelID.clear();
  }
  if (!text::isBlank(executor.model)) {  // else nobody knows whether the model offers them
    selection.reasoningEffort = text::trim(executor.reasoningEffort);
    if (!selection.byService) {
      selection.serviceTier = executor.serviceTier;
      selection.controls = executor.controls;
    }
  }
  evidence.profile.effectiveExecutor = executor;
  evidence.selectedInstanceID = instance.id;
  evidence.selectedProvider = instance.provider;
  evidence.selectedModel = selection.modelID;
  selection.provider = std::move(provider);
  return selection;
}

}  // namespace pelora::agents

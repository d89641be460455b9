#include "agents/adapters/codex/codex_models.h"

#include <algorithm>

#include "agents/adapters/agent_text_cleaner.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

runtime::ModelDescriptor describe(const CodexModelList::Model& model) {
  runtime::ModelDescriptor described{.id = firstNonBlank({model.id, model.model}),
                                     .defaultReasoningEffort = model.defaultReasoningEffort};
  described.label = firstNonBlank({model.displayName, described.id});
  for (const auto& effort : model.supportedReasoningEfforts) {
    auto name = text::trim(effort.reasoningEffort);
    if (!name.empty()) described.reasoningEfforts.emplace_back(name);
  }
  if (!described.reasoningEfforts.empty()) {
    described.controls.push_back(runtime::modelSelectControl("reasoningEffort", "Effort", described.reasoningEfforts,
                                                             model.defaultReasoningEffort));
  }
  if (hasFastTier(model.additionalSpeedTiers, model.serviceTiers)) {
    described.speedTiers = {"fast"};
    described.controls.push_back(runtime::modelSelectControl("serviceTier", "Speed", described.speedTiers, {}));
  }
  return described;
}

}  // namespace

bool hasFastTier(const std::vector<std::string>& additionalSpeedTiers,
                 const std::vector<CodexModelList::Tier>& serviceTiers) {
  auto isFast = [](const CodexModelList::Tier& tier) {
    auto id = text::trim(tier.id);
    return id == "fast" || id == "priority" || text::sameIgnoringCase(text::trim(tier.name), "fast");
  };
  return text::isOneOf("fast", additionalSpeedTiers) || std::any_of(serviceTiers.begin(), serviceTiers.end(), isFast);
}

runtime::ProviderInstance describeCodex(runtime::ProviderInstance instance, const CodexModelList& models) {
  instance.models.clear();
  for (const auto& model : models.data) {
    auto described = describe(model);
    if (described.id.empty()) continue;
    instance.models.push_back(std::move(described));
    if (text::isOneOf("image", model.inputModalities)) instance.capabilities.imageInput = true;
  }
  auto now = Time::now();
  instance.health.state = "ready";
  instance.health.checkedAt = now;
  instance.catalogue = {.known = true, .lastSuccessfulAt = now, .lastAttemptAt = now};
  return instance;
}

}  // namespace pelora::agents

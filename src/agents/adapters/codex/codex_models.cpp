#include "agents/adapters/codex/codex_models.h"

#include <algorithm>

#include "agents/adapters/agent_text_cleaner.h"
#include "base/json_at.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

runtime::ModelDescriptor describe(const CodexModelList::Model& model) {
  runtime::ModelDescriptor described{.id = model.name(), .defaultReasoningEffort = model.defaultReasoningEffort};
  described.label = firstNonBlank({model.displayName, described.id});
  for (const auto& [effort] : model.supportedReasoningEfforts) {
    auto name = text::trimmed(json::at(effort, "reasoningEffort"));
    if (!name.empty()) described.reasoningEfforts.push_back(std::move(name));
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

std::string CodexModelList::Model::name() const { return firstNonBlank({id, model}); }

void chooseCodexDefaults(runtime::ExecutionRequest& request, const CodexModelList& models, const json::Raw& own) {
  auto find = [&](auto fits) {
    auto found = std::find_if(models.data.begin(), models.data.end(), fits);
    return found == models.data.end() ? CodexModelList::Model() : *found;
  };
  if (request.modelID.empty()) {
    request.modelID = firstNonBlank(
        {json::at(own.text, "config", "model"), find([](const auto& model) { return model.isDefault; }).name()});
  }
  if (request.reasoningEffort.empty()) {
    auto model = find([&](const auto& one) { return one.name() == request.modelID; });
    request.reasoningEffort =
        firstNonBlank({json::at(own.text, "config", "model_reasoning_effort"), model.defaultReasoningEffort});
  }
}

bool hasFastTier(const std::vector<std::string>& additionalSpeedTiers, const std::vector<json::Raw>& serviceTiers) {
  auto isFast = [](const json::Raw& tier) {
    auto id = text::trimmed(json::at(tier.text, "id")), name = text::trimmed(json::at(tier.text, "name"));
    return id == "fast" || id == "priority" || text::sameIgnoringCase(name, "fast");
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

#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "runtime/protocol/execution_request.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::agents {

// The reply to "model/list".
struct CodexModelList {
  struct Model {
    std::string id, model, displayName, defaultReasoningEffort;
    std::vector<std::string> additionalSpeedTiers, inputModalities;
    std::vector<json::Raw> supportedReasoningEfforts, serviceTiers;
    bool isDefault = false;

    std::string name() const;

    void members(auto&& json) {
      json("id", id);
      json("model", model);
      json("displayName", displayName);
      json("defaultReasoningEffort", defaultReasoningEffort);
      json("supportedReasoningEfforts", supportedReasoningEfforts);
      json("additionalSpeedTiers", additionalSpeedTiers);
      json("inputModalities", inputModalities);
      json("serviceTiers", serviceTiers);
      json("isDefault", isDefault);
    }
  };
  std::vector<Model> data;

  void members(auto&& json) { json("data", data); }
};

// Names the model and effort with which codex begins a new thread, where the request names none. `own` is the reply to
// "config/read", with what the user has chosen in codex itself.
void chooseCodexDefaults(runtime::ExecutionRequest& request, const CodexModelList& models, const json::Raw& own);

// Whether a model can also be used at a higher speed. Codex tells that in one of two members.
bool hasFastTier(const std::vector<std::string>& additionalSpeedTiers, const std::vector<json::Raw>& serviceTiers);

// The instance as it is now, with these models.
runtime::ProviderInstance describeCodex(runtime::ProviderInstance instance, const CodexModelList& models);

}  // namespace pelora::agents

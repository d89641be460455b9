#pragma once

#include <string>
#include <string_view>

#include "agents/access/model_service.h"
#include "agents/adapters/opencode/opencode_config.h"
#include "models/models.h"

// The model of a run's agent. OpenCode has none of its own, so it needs an address and a key, too.
namespace pelora::agents {

// As the request for a run has chosen it.
struct ChosenModel {
  std::string provider;  // "openrouter", "opencode-go", "local" or "subscription"; empty for other agents
  std::string model;     // for the run's record; of a subscription "provider/model", or empty
  ModelService service;  // with its key opened
};
Result<ChosenModel> chosenModel(Bridge& bridge, const ModelAccess& access);

// As OpenCode sees it.
Result<OpencodeModel> opencodeModel(const Context& context, models::Models& models, const ChosenModel& chosen,
                                    std::string_view reasoningEffort);

}  // namespace pelora::agents

#include "agents/turns/chosen_model.h"

#include "agents/access/agent_facts.h"
#include "base/text.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

Result<ChosenModel> chosenModel(Bridge& bridge, const ModelAccess& access) {
  ChosenModel chosen{.model = text::trimmed(access.openRouterModel)};
  if (factsOf(access.cli).isEngine) {
    chosen.provider = normalizeEngineProvider(access.engineProvider);
    if (chosen.provider == "subscription") {
      chosen.model = text::trim(access.model);
      return chosen;
    }
    if (chosen.provider == "local") {
      chosen.service.model = chosen.model;
      return chosen;
    }
  } else if (text::isBlank(access.openRouterBaseURL) && text::isBlank(access.openRouterSealedKey)) {
    return ChosenModel{};
  }
  chosen.service = TRY(unsealOpenRouter(bridge, access));
  return chosen;
}

Result<OpencodeModel> opencodeModel(const Context& context, models::Models& models, const ChosenModel& chosen,
                                    std::string_view reasoningEffort) {
  const auto& [baseURL, named, key] = chosen.service;
  OpencodeModel model{.providerID = chosen.provider,
                      .modelID = text::trimmed(chosen.model),
                      .reasoningEffort = std::string(reasoningEffort)};
  if (chosen.provider == "subscription") {
    model.configured = true;
    model.modelSlug = model.modelID;
    auto slash = model.modelSlug.find('/');
    model.providerID = slash == std::string::npos ? "" : model.modelSlug.substr(0, slash);
    model.modelID = slash == std::string::npos ? "" : model.modelSlug.substr(slash + 1);
    return model;
  }
  model.modelSlug = chosen.provider + "/" + model.modelID;
  if (chosen.provider == "local") {
    model.baseURL = text::trim(baseURL);
    if (!model.baseURL.empty()) return model;
    // The one that the user prefers when none is named.
    auto id = model.modelID.empty() ? TRY(models.preferredInstalledModel()).id : model.modelID;
    auto server = TRY(runtime::startLocalModel(context, models, id));
    model.baseURL = server.baseURL + "/v1";
    model.contextSize = server.contextSize;
    model.localKey = std::move(server.key);
    model.use = std::move(server.use);
  } else if (chosen.provider == "opencode-go") {
    if (!chosen.service.active()) {
      return fail("no personal OpenCode Go credential was delivered for the opencode engine");
    }
    model.baseURL = baseURL;
    model.variables = {{"OPENCODE_GO_API_KEY", key}};
  } else {
    if (text::isBlank(key)) return fail("no OpenRouter key was delivered for the opencode engine");
    model.variables = {{"OPENROUTER_API_KEY", key}};
  }
  return model;
}

}  // namespace pelora::agents

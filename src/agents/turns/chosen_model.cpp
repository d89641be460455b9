#include "agents/turns/chosen_model.h"

#include "base/text.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

Result<ChosenModel> chosenModel(Bridge& bridge, const ModelAccess& access) {
  ChosenModel engine{.model = std::string(text::trim(access.openRouterModel))};
  if (access.cli == "opencode") {
    engine.provider = normalizeEngineProvider(access.engineProvider);
    if (engine.provider == "subscription") {
      engine.model = text::trim(access.model);
      return engine;
    }
    if (engine.provider == "local") {
      engine.service.model = engine.model;
      return engine;
    }
  } else if (text::isBlank(access.openRouterBaseURL) && text::isBlank(access.openRouterSealedKey)) {
    return ChosenModel{};
  }
  engine.service = TRY(unsealOpenRouter(bridge, access));
  return engine;
}

Result<OpencodeModel> opencodeModel(const Context& context, models::Models& models, const ChosenModel& engine,
                                    std::string_view reasoningEffort) {
  const auto& [baseURL, named, key] = engine.service;
  OpencodeModel backend{.providerID = engine.provider,
                        .modelID = std::string(text::trim(engine.model)),
                        .reasoningEffort = std::string(reasoningEffort)};
  if (engine.provider == "subscription") {
    backend.configured = true;
    backend.modelSlug = backend.modelID;
    auto slash = backend.modelSlug.find('/');
    backend.providerID = slash == std::string::npos ? "" : backend.modelSlug.substr(0, slash);
    backend.modelID = slash == std::string::npos ? "" : backend.modelSlug.substr(slash + 1);
    return backend;
  }
  backend.modelSlug = engine.provider + "/" + backend.modelID;
  if (engine.provider == "local") {
    backend.baseURL = text::trim(baseURL);
    if (!backend.baseURL.empty()) return backend;
    auto server = TRY(startLocalModel(context, models, backend.modelID));
    backend.baseURL = server.baseURL + "/v1";
    backend.contextSize = server.contextSize;
    backend.use = std::move(server.use);
  } else if (engine.provider == "opencode-go") {
    if (!engine.service.active()) {
      return fail("no personal OpenCode Go credential was delivered for the opencode engine");
    }
    backend.baseURL = baseURL;
    backend.variables = {{"OPENCODE_GO_API_KEY", key}};
  } else {
    if (text::isBlank(key)) return fail("no OpenRouter key was delivered for the opencode engine");
    backend.variables = {{"OPENROUTER_API_KEY", key}};
  }
  return backend;
}

Result<models::Endpoint> startLocalModel(const Context& context, models::Models& models, std::string_view model) {
  std::string id(text::trim(model));
  if (id.empty()) id = TRY(runtime::pickLocalModel(models));
  return runtime::startLocalModel(context, models, id);
}

}  // namespace pelora::agents

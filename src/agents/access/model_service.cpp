#include "agents/access/model_service.h"

#include "agents/access/agent_facts.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Errors call the key `name`; why it can't be opened is logged behind `log`.
Result<ModelService> openService(Bridge& bridge, const ModelAccess& access, std::string_view name,
                                 std::string_view log) {
  auto opened = TRY(openCredential(bridge, access.openRouterSealedKey, name, log));
  ModelService service{.baseURL = text::trimmed(access.openRouterBaseURL),
                       .model = text::trimmed(access.openRouterModel),
                       .apiKey = text::trimmed(opened)};
  wipe(opened);
  if (service.apiKey.empty()) return fail("{} is empty", name);
  return service;
}

}  // namespace

Result<std::string> openCredential(Bridge& bridge, std::string_view sealed, std::string_view name,
                                   std::string_view log) {
  if (!bridge.sealingKey()) return fail("this agent cannot open {}", name);
  auto opened = bridge.sealingKey()->open(text::trim(sealed));
  if (opened) return opened;
  if (!log.empty()) bridge.logf("{}: {}", log, opened.error().text());
  return fail("could not open {}", name);
}

bool ModelService::active() const { return !text::isBlank(apiKey) && !text::isBlank(baseURL); }

std::string normalizeEngineProvider(std::string_view word) {
  auto name = text::lower(text::trim(word));
  if (name == "local" || name == "subscription" || name == "opencode-go") return name;
  if (name == "native") return "subscription";
  return name == "opencode" ? "opencode-go" : "openrouter";
}

Result<ModelService> resolveOpenRouterOverride(Bridge& bridge, const ModelAccess& access) {
  auto baseURL = text::trim(access.openRouterBaseURL), sealedKey = text::trim(access.openRouterSealedKey);
  if (baseURL.empty() && sealedKey.empty()) return {};
  if (baseURL.empty() || sealedKey.empty()) return fail("OpenRouter execution credential is incomplete");
  return openService(bridge, access, "the OpenRouter execution credential",
                     "openrouter: could not unseal the delivered key (re-register this device?)");
}

Result<ModelService> unsealOpenRouter(Bridge& bridge, const ModelAccess& access) {
  if (text::isBlank(access.openRouterBaseURL) || text::isBlank(access.openRouterSealedKey)) {
    return fail("the selected opencode backend requires a sealed credential");
  }
  return openService(bridge, access, "the selected opencode credential",
                     "opencode: could not unseal the OpenRouter key (re-register this device?)");
}

// Other services' addresses are for the user to know.
std::string openRouterAddress(std::string_view cli, std::string_view baseURL) {
  auto base = baseURL;
  while (base.ends_with('/')) base.remove_suffix(1);
  if (base != openRouterAPIBase && base != openRouterUnversioned) return std::string(baseURL);
  return std::string(factsOf(cli).addsVersion ? openRouterUnversioned : openRouterAPIBase);
}

}  // namespace pelora::agents

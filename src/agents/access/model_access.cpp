#include "agents/access/model_access.h"

#include "agents/access/agent_facts.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using text::trimmed;

// The older word for where a target runs: "local", "subscription", "openrouter", "opencode-go" or nothing.
std::string legacyEngineProvider(const ExecutionTarget& target) {
  auto backend = text::trim(target.backendID);
  if (backend == "ambient") return target.adapterID == "opencode" ? "subscription" : "";
  bool known = backend == "local" || backend == "openrouter" || backend == "opencode-go";
  return known ? std::string(backend) : "";
}

// The address of the target's service; empty when its program knows it.
std::string executionEndpoint(const ExecutionTarget& target) {
  auto endpoint = text::trim(target.endpoint);
  while (endpoint.ends_with('/')) endpoint.remove_suffix(1);
  if (!endpoint.empty()) return std::string(endpoint);
  auto backend = text::trim(target.backendID);
  if (backend == "openrouter") return std::string(openRouterAPIBase);
  if (backend == "opencode-go") return std::string(openCodeGoAPIBase);
  return {};
}

// Only programs that keep a sign-in in a file can be given another one.
void useSubscription(ModelAccess& access, const SealedCredentialEnvelope& credential) {
  const auto& file = factsOf(access.cli).signIn;
  access.subscriptionCredentialType = file ? file->type : "";
  access.subscriptionSealedCredential = trimmed(credential.sealedPayload);
}

void useAgent(ModelAccess& access, const ExecutionTarget& agent) {
  access.cli = adapterCLI(agent.adapterID);
  access.model = access.openRouterModel = trimmed(agent.modelID);
  access.reasoningEffort = trimmed(agent.reasoningEffort);
  access.serviceTier = agent.serviceTier;
  access.engineProvider = legacyEngineProvider(agent);
  access.openRouterBaseURL = executionEndpoint(agent);
  if (!agent.credential) return;
  if (needsCredential(agent)) {
    access.openRouterSealedKey = trimmed(agent.credential->sealedPayload);
  } else {
    useSubscription(access, *agent.credential);
  }
}

bool hasPlanner(const BuildExecution& execution) { return !text::isBlank(execution.planner.adapterID); }

}  // namespace

Result<> applyChatExecution(ModelAccess& access) {
  if (!access.execution) return {};
  TRY(validateExecution(*access.execution));
  const auto& agent = access.execution->agent;
  if (hasPlanner(*access.execution)) return fail("chat execution does not accept a planner target");
  access.cli = adapterCLI(agent.adapterID);
  const auto* facts = findAgent(access.cli);
  if (!facts || !facts->chats) return fail("chat execution adapter is not supported");
  access.model = trimmed(agent.modelID);
  access.reasoningEffort = trimmed(agent.reasoningEffort);
  if (!agent.credential) return {};
  if (needsCredential(agent)) {
    access.openRouterBaseURL = executionEndpoint(agent);
    access.openRouterModel = access.model;
    access.openRouterSealedKey = trimmed(agent.credential->sealedPayload);
  } else {
    useSubscription(access, *agent.credential);
  }
  return {};
}

Result<> applyExecution(ModelAccess& access) {
  if (!access.execution) return {};
  TRY(validateExecution(*access.execution));
  if (hasPlanner(*access.execution)) return fail("run execution does not accept a planner target");
  useAgent(access, access.execution->agent);
  return {};
}

Result<> applyExecution(ModelAccess& access, PlannerChoice& choice) {
  if (!access.execution) return {};
  TRY(validateExecution(*access.execution));
  useAgent(access, access.execution->agent);
  if (!hasPlanner(*access.execution)) return {};

  const auto& planner = access.execution->planner;
  choice = {.planner = std::string(adapterCLI(planner.adapterID)),
            .model = trimmed(planner.modelID),
            .reasoningEffort = trimmed(planner.reasoningEffort)};
  // Its key and address are the agent's: the check above accepts no others.
  if (needsCredential(planner) && access.openRouterModel.empty()) access.openRouterModel = choice.model;
  return {};
}

}  // namespace pelora::agents

#include "agents/access/model_access.h"

#include "agents/access/agent_facts.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using text::trimmed;

// The older word for where a target runs: "local", "subscription", "openrouter", "opencode-go" or nothing.
std::string legacyEngineProvider(const ExecutionTarget& target) {
  if (target.backendID != "ambient") return target.backendID;
  return factsOf(adapterCLI(target.adapterID)).isEngine ? "subscription" : "";
}

void useAgentForChat(ModelAccess& access, const ExecutionTarget& agent) {
  access.cli = adapterCLI(agent.adapterID);
  access.model = trimmed(agent.modelID);
  access.reasoningEffort = trimmed(agent.reasoningEffort);
  if (!agent.credential) return;
  auto credential = trimmed(agent.credential->sealedPayload);
  if (keyedBackend(agent.backendID)) {
    access.openRouterBaseURL = executionEndpoint(agent);
    access.openRouterModel = access.model;
    access.openRouterSealedKey = std::move(credential);
  } else {
    // Only programs that keep a sign-in in a file can be given another one.
    const auto& file = factsOf(access.cli).signIn;
    access.subscriptionCredentialType = file ? file->type : "";
    access.subscriptionSealedCredential = std::move(credential);
  }
}

void useAgent(ModelAccess& access, const ExecutionTarget& agent) {
  useAgentForChat(access, agent);
  access.openRouterBaseURL = executionEndpoint(agent);
  access.openRouterModel = access.model;
  access.serviceTier = agent.serviceTier;
  access.engineProvider = legacyEngineProvider(agent);
}

bool hasPlanner(const BuildExecution& execution) { return !text::isBlank(execution.planner.adapterID); }

}  // namespace

Result<> applyChatExecution(ModelAccess& access) {
  if (!access.execution) return {};
  TRY(validateExecution(*access.execution));
  if (hasPlanner(*access.execution)) return fail("chat execution does not accept a planner target");
  useAgentForChat(access, access.execution->agent);
  const auto* agent = findAgent(access.cli);
  if (!agent || !agent->chats) return fail("chat execution adapter is not supported");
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
  if (keyedBackend(planner.backendID) && access.openRouterModel.empty()) access.openRouterModel = choice.model;
  return {};
}

}  // namespace pelora::agents

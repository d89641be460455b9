#include "agents/access/execution_protocol.h"

#include <algorithm>

#include "agents/access/agent_facts.h"
#include "base/text.h"
#include "bridge/runtime_profile.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestControl = 96;

const AgentFacts* agentOf(std::string_view adapterID) {
  for (const auto& agent : allAgents()) {
    if (agent.adapterID == adapterID) return &agent;
  }
  return nullptr;
}

bool sameHarness(const ExecutionTarget& a, const ExecutionTarget& b) {
  return a.adapterID == b.adapterID && a.backendID == b.backendID;
}

bool endpointAllowed(const ExecutionTarget& target) {
  auto endpoint = executionEndpoint(target);
  const auto* keyed = keyedBackend(target.backendID);
  if (endpoint.empty() || (keyed && endpoint == keyed->apiBase)) return true;
  return target.backendID == "openrouter" && endpoint == openRouterUnversioned;
}

bool controlsAllowed(const ExecutionTarget& target) {
  auto isSelected = [&](const auto& control) {
    const auto& [name, value] = control;
    if (value.size() > longestControl) return false;
    return (name == "serviceTier" && value == target.serviceTier) ||
           (name == "reasoningEffort" && value == target.reasoningEffort);
  };
  return std::all_of(target.controls.begin(), target.controls.end(), isSelected);
}

bool credentialAllowed(const ExecutionTarget& target, const AgentFacts* agent) {
  if (!target.credential) return true;
  const auto& credential = *target.credential;
  const auto* keyed = keyedBackend(target.backendID);
  std::string format(keyed ? keyed->keyFormat : "");
  if (!keyed && agent && agent->signIn) format = agent->signIn->format;
  return !format.empty() && credential.format == format && credential.schemaVersion == 1 &&
         credential.adapterID == target.adapterID && !text::isBlank(credential.sealedPayload);
}

Result<> validateTarget(const ExecutionTarget& target) {
  auto adapter = text::trim(target.adapterID);
  if (adapterCLI(adapter).empty()) return fail("adapter is not supported");
  const auto* agent = agentOf(adapter);
  const auto backends = agent ? agent->backends : std::vector<std::string>{"", "ambient"};
  if (!text::isOneOf(target.backendID, backends)) return fail("backend is not supported");
  bool isFast = agent && agent->hasFastTier && target.serviceTier == "fast";
  if (!target.serviceTier.empty() && !isFast) return fail("service tier is not supported");
  if (!controlsAllowed(target)) return fail("model control is not supported");
  if (!endpointAllowed(target)) return fail("endpoint is not supported");
  if (!credentialAllowed(target, agent)) return fail("credential is not supported");
  return {};
}

}  // namespace

std::string_view adapterCLI(std::string_view adapterID) {
  auto id = text::trim(adapterID);
  if (const auto* agent = agentOf(id)) return agent->name;
  if (id == "local-llama") return "local";  // it and the next can plan a build
  return id == "cloud-ai" ? "cloud" : "";
}

const KeyedBackend* keyedBackend(std::string_view id) {
  static constexpr KeyedBackend all[] = {
      {"openrouter", openRouterAPIBase, "openrouter.api-key.v1"},
      {"opencode-go", "https://opencode.ai/zen/go/v1", "opencode.api-key.v1"},
  };
  const auto* found = std::ranges::find(all, id, &KeyedBackend::id);
  return found == std::end(all) ? nullptr : found;
}

std::string_view executionEndpoint(const ExecutionTarget& target) {
  auto endpoint = text::trim(target.endpoint);
  while (endpoint.ends_with('/')) endpoint.remove_suffix(1);
  const auto* keyed = keyedBackend(target.backendID);
  return endpoint.empty() && keyed ? keyed->apiBase : endpoint;
}

Result<> validateExecution(const BuildExecution& execution) {
  const auto& [version, agent, planner] = execution;
  if (version != bridgeProtocolVersion) return fail("unsupported bridge protocol version");
  TRY_IN("agent execution target", validateTarget(agent));
  if (keyedBackend(agent.backendID) && !agent.credential) return fail("agent execution target requires a credential");

  if (text::isBlank(planner.adapterID)) return {};
  TRY_IN("planner execution target", validateTarget(planner));
  bool agentsServes = sameHarness(planner, agent) && agent.credential;
  if (keyedBackend(planner.backendID) && !planner.credential && !agentsServes) {
    return fail("planner execution target requires a credential");
  }
  if (planner.credential && !(agentsServes && planner.credential == agent.credential)) {
    return fail("independent planner credentials are not supported");
  }
  return {};
}

}  // namespace pelora::agents

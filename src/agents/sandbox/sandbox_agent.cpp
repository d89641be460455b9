#include "agents/sandbox/sandbox_agent.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/opencode/opencode_exchange.h"
#include "agents/turns/chosen_model.h"
#include "base/text.h"
#include "http/url.h"

namespace pelora::agents {

namespace {

// The limits of one call.
constexpr Duration grantTime = 12h;
constexpr int grantRequests = 4096;

// For an agent that has no model of its own.
Result<ContainerService> engineService(const Context& context, models::Models& models, const TurnTask& task) {
  const auto& access = task.inputs->access;
  const auto& chosen = task.credentials->service;
  auto provider = normalizeEngineProvider(access.engineProvider);
  bool isLocal = provider == "local";
  if (!isLocal && text::isBlank(chosen.apiKey)) {
    return fail("no OpenRouter key was delivered for the sandbox run - add an OpenRouter key in AI settings");
  }
  auto model = TRY(opencodeModel(context, models, {provider, task.run.model, chosen}, access.reasoningEffort));
  return ContainerService{.name = provider,
                          .baseURL = firstNonBlank({model.baseURL, openRouterAPIBase}),
                          .credential = isLocal ? firstNonBlank({model.localKey, "local"}) : chosen.apiKey,
                          .model = std::move(model)};
}

Result<ContainerService> serviceFor(const std::string& agent, const ModelService& chosen) {
  auto own = codingAgent(agent).ownService();
  if (own.name.empty()) return fail("unsupported sandbox cli: {}", agent);
  if (chosen.active()) return ContainerService{"engine", openRouterAddress(agent, chosen.baseURL), chosen.apiKey};
  if (auto trouble = codingAgent(agent).signInTrouble()) return fail("{}", trouble->error);
  return own;
}

}  // namespace

Result<SandboxAgent> sandboxAgentFor(const Context& context, models::Models& models, const TurnTask& task) {
  const auto& access = task.inputs->access;
  const auto& chosen = task.credentials->service;
  SandboxAgent agent{.runID = task.run.id,
                     .turn = {.agent = task.run.cli,
                              .access = CLIAccess::everything,
                              .model = chosen.active() ? chosen.model : task.run.cliModel,
                              .reasoningEffort = access.reasoningEffort,
                              .serviceTier = access.serviceTier}};
  if (factsOf(task.run.cli).isEngine) {
    agent.service = TRY(engineService(context, models, task));
    agent.turn.model = agent.service.model.modelSlug;
    agent.instructions = opencodeInstructions(task.folder);
  } else {
    agent.service = TRY(serviceFor(task.run.cli, chosen));
  }
  return agent;
}

Result<CLIInvocation> SandboxAgent::invocation(ModelGateway& gateway, const std::string& address,
                                               std::string prompt) const {
  auto url = TRY_IN("model service", http::parseURL(service.baseURL));
  auto grant = TRY(gateway.issue(runID, service.name, service.credential, grantTime, grantRequests, url.origin()));
  auto granted = service;
  granted.baseURL = fmt::format("{}/{}{}", address, service.name, url.target == "/" ? "" : url.target);
  granted.credential = std::move(grant);

  auto call = turn;
  call.prompt = instructions.empty() ? std::move(prompt) : fmt::format("{}\n\n{}", instructions, prompt);
  auto invocation = codingAgent(turn.agent).invocation(call);
  codingAgent(turn.agent).useService(invocation, granted);
  return invocation;
}

}  // namespace pelora::agents

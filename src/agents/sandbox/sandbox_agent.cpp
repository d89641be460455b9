#include "agents/sandbox/sandbox_agent.h"

#include "agents/adapters/opencode/opencode_exchange.h"
#include "agents/cli/agent_sign_in.h"
#include "agents/turns/opencode_config.h"
#include "base/text.h"
#include "http/url.h"

namespace pelora::agents {

namespace {

// The limits of one call.
constexpr Duration grantTime = 12h;
constexpr int grantRequests = 4096;

// The gateway's name for a service that isn't one of its own.
constexpr auto chosenService = "engine";

// Codex takes its service from settings only.
std::vector<std::string> codexService(const std::string& baseURL) {
  return {"-c", R"(model_provider="pelora")", "-c",
          fmt::format(
              R"(model_providers.pelora={{name="Pelora",base_url={},env_key="OPENAI_API_KEY",wire_api="responses"}})",
              text::quote(baseURL))};
}

}  // namespace

Result<SandboxAgent> SandboxAgent::of(const Context& context, models::Models& models, const TurnTask& task) {
  SandboxAgent agent;
  const auto& access = task.inputs->access;
  agent.runID_ = task.run.id;
  agent.turn_ = {.agent = task.run.cli,
                 .access = CLIAccess::everything,
                 .model = task.run.cliModel,
                 .reasoningEffort = access.reasoningEffort,
                 .serviceTier = access.serviceTier};
  if (agent.turn_.agent == "opencode") agent.instructions_ = opencodeInstructions(task.folder);
  agent.service_ = TRY(agent.chooseService(context, models, task));
  return agent;
}

Result<SandboxAgent::Service> SandboxAgent::chooseService(const Context& context, models::Models& models,
                                                          const TurnTask& task) {
  const auto& agent = turn_.agent;
  const auto& chosen = task.credentials->service;
  if (agent == "opencode") {
    auto provider = normalizeEngineProvider(task.inputs->access.engineProvider);
    bool isLocal = provider == "local";
    if (!isLocal && text::isBlank(chosen.apiKey)) {
      return fail("no OpenRouter key was delivered for the sandbox run - add an OpenRouter key in AI settings");
    }
    opencode_ = TRY(opencodeModel(context, models, {provider, task.run.model, chosen}, turn_.reasoningEffort));
    turn_.model = opencode_.modelSlug;
    if (isLocal) return Service{provider, opencode_.baseURL, opencode_.localKey.empty() ? "local" : opencode_.localKey};
    return Service{provider, opencode_.baseURL.empty() ? std::string(openRouterAPIBase) : opencode_.baseURL,
                   chosen.apiKey};
  }
  if (agent != "claude" && agent != "codex") return fail("unsupported sandbox cli: {}", agent);
  if (chosen.active()) {
    turn_.model = chosen.model;
    return Service{chosenService, openRouterAddress(agent, chosen.baseURL), chosen.apiKey};
  }
  if (agent == "claude") {
    auto token = readClaudeOAuthToken();
    if (claudeSignInExpired()) return fail("the Claude Code sign-in has expired - run claude once, which renews it");
    if (!token.empty()) return Service{"anthropic", "https://api.anthropic.com", token};
    return fail(
        "no Claude Code credential found on this machine - sign in to the Claude CLI first, or pick an OpenRouter or "
        "local model backend");
  }
  auto key = readCodexAPIKey();
  if (!key.empty()) return Service{"openai", "https://api.openai.com/v1", key};
  return fail(
      "no OpenAI credential found on this machine - sign in to the Codex CLI first, or pick an OpenRouter or local "
      "model backend");
}

Result<CLIInvocation> SandboxAgent::invocation(ModelGateway& gateway, const std::string& address,
                                               std::string prompt) const {
  auto url = TRY_IN("model service", http::parseURL(service_.baseURL));
  auto grant = TRY(gateway.issue(runID_, service_.name, service_.credential, grantTime, grantRequests, url.origin()));
  auto baseURL = fmt::format("{}/{}{}", address, service_.name, url.target == "/" ? "" : url.target);

  auto turn = turn_;
  turn.prompt = instructions_.empty() ? std::move(prompt) : fmt::format("{}\n\n{}", instructions_, prompt);
  auto invocation = cliInvocation(turn);
  auto& variables = invocation.variables;
  // As root, Claude works without asking only in a sandbox.
  variables.insert({{"IS_SANDBOX", "1"}, {"DISABLE_AUTOUPDATER", "1"}, {"OPENCODE_DISABLE_AUTOUPDATE", "1"}});
  if (turn.agent == "claude") {
    variables["ANTHROPIC_BASE_URL"] = baseURL;
    variables[service_.name == chosenService ? "ANTHROPIC_AUTH_TOKEN" : "CLAUDE_CODE_OAUTH_TOKEN"] = grant;
  } else if (turn.agent == "codex") {
    variables["OPENAI_BASE_URL"] = baseURL;
    variables["OPENAI_API_KEY"] = grant;
    auto service = codexService(baseURL);
    invocation.arguments.insert(invocation.arguments.begin(), service.begin(), service.end());
  } else {
    auto model = opencode_;
    model.baseURL = baseURL;
    if (model.variables.empty()) model.variables["LOCAL_MODEL_KEY"];
    for (auto& [name, key] : model.variables) variables[name] = key = grant;
    // OpenCode writes into the repository's own settings when it reads them.
    variables["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
    variables["OPENCODE_CONFIG_CONTENT"] = opencodeRunConfig(model, {.bash = "allow", .webfetch = "allow"});
  }
  return invocation;
}

}  // namespace pelora::agents

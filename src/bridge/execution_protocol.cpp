/*
 * Decides whether a requested execution is one the bridge supports, by holding it against fixed
 * tables of adapters and backends. The protocol version is checked first, then the agent's target,
 * then the planner's, and the first failure is the answer. Each target is judged alone before the
 * two are compared, because the planner may lean on the agent's credential. The code keeps no
 * state, so its functions can be called in any order and from any thread.
 */
#include "bridge/execution_protocol.h"

#include <algorithm>

#include "base/text.h"

namespace pelora {

namespace {

constexpr std::size_t mostControls = 16, longestControl = 96;

struct Adapter {
  std::string_view id, program;
};
constexpr Adapter adapters[] = {
    {"claude-code", "claude"},  {"codex-cli", "codex"},   {"opencode", "opencode"},
    {"cursor-agent", "cursor"}, {"local-llama", "local"}, {"cloud-ai", "cloud"},
};

// Where each adapter can run, and in what form it takes a credential there.
struct Backend {
  std::string_view adapter, id, credentialFormat;
};
// Only a pair listed here passes validateTarget(). A row without a credential format can be used,
// but not with a credential attached.
constexpr Backend backends[] = {
    {"claude-code", "", "claude.credentials-json.v1"},
    {"claude-code", "ambient", "claude.credentials-json.v1"},
    {"claude-code", "openrouter", "openrouter.api-key.v1"},
    {"codex-cli", "", "codex.auth-json.v1"},
    {"codex-cli", "ambient", "codex.auth-json.v1"},
    {"codex-cli", "openrouter", "openrouter.api-key.v1"},
    {"opencode", "local", ""},
    {"opencode", "ambient", ""},
    {"opencode", "openrouter", "openrouter.api-key.v1"},
    {"opencode", "opencode-go", "opencode.api-key.v1"},
    {"cursor-agent", "", ""},
    {"cursor-agent", "ambient", ""},
    {"local-llama", "", ""},
    {"local-llama", "ambient", ""},
    {"cloud-ai", "", ""},
    {"cloud-ai", "ambient", ""},
};

bool sameHarness(const ExecutionTarget& a, const ExecutionTarget& b) {
  return a.adapterID == b.adapterID && a.backendID == b.backendID;
}

// A target without an endpoint passes with any backend. A given one must equal a known base of its
// backend once trailing slashes are gone, so a target can't direct its requests elsewhere.
bool endpointAllowed(const ExecutionTarget& target) {
  auto endpoint = text::trim(target.endpoint);
  while (endpoint.ends_with('/')) endpoint.remove_suffix(1);
  if (endpoint.empty()) return true;
  if (target.backendID == "opencode-go") return endpoint == openCodeGoAPIBase;
  // The base is also accepted without its last path segment: one that ends in "/api/v1" may be
  // given as ending in "/api".
  auto withoutVersion = openRouterAPIBase.substr(0, openRouterAPIBase.rfind('/'));
  return target.backendID == "openrouter" && (endpoint == openRouterAPIBase || endpoint == withoutVersion);
}

// A control may only repeat what the target says in its own field. With a reasoningEffort of
// "high", the control reasoningEffort=high passes, while reasoningEffort=low or a control of
// another name fails the whole target.
bool controlsAllowed(const ExecutionTarget& target) {
  auto isSelected = [&](const auto& control) {
    const auto& [name, value] = control;
    if (value.size() > longestControl) return false;
    return (name == "serviceTier" && value == target.serviceTier) ||
           (name == "reasoningEffort" && value == target.reasoningEffort);
  };
  return target.controls.size() <= mostControls &&
         std::all_of(target.controls.begin(), target.controls.end(), isSelected);
}

bool credentialAllowed(const ExecutionTarget& target, std::string_view format) {
  // A missing credential passes even where one is needed. validateExecution() asks for it, since
  // only there is it known whether the agent's can serve the planner.
  if (!target.credential) return true;
  const auto& credential = *target.credential;
  return !format.empty() && credential.format == format && credential.schemaVersion == 1 &&
         credential.adapterID == target.adapterID && !text::isBlank(credential.sealedPayload);
}

Result<> validateTarget(const ExecutionTarget& target) {
  auto adapter = text::trim(target.adapterID);
  if (adapterCLI(adapter).empty()) return fail("adapter is not supported");
  auto backend = std::find_if(std::begin(backends), std::end(backends),
                              [&](const Backend& row) { return row.adapter == adapter && row.id == target.backendID; });
  if (backend == std::end(backends)) return fail("backend is not supported");
  if (!target.serviceTier.empty() && (target.serviceTier != "fast" || adapter != "codex-cli")) {
    return fail("service tier is not supported");
  }
  if (!controlsAllowed(target)) return fail("model control is not supported");
  if (!endpointAllowed(target)) return fail("endpoint is not supported");
  if (!credentialAllowed(target, backend->credentialFormat)) return fail("credential is not supported");
  return {};
}

}  // namespace

std::string_view nameOf(RuntimeProfile profile) { return profile == RuntimeProfile::hosted ? "hosted" : "desktop"; }

Result<RuntimeProfile> parseRuntime(std::string_view name) {
  // Comparing with nameOf() keeps both directions in step: " Hosted " gives hosted. A new profile
  // must be added to this list, or its name is refused.
  for (auto profile : {RuntimeProfile::desktop, RuntimeProfile::hosted}) {
    if (text::sameIgnoringCase(text::trim(name), nameOf(profile))) return profile;
  }
  return fail("unknown runtime profile {}", text::quote(name));
}

CapabilityDocument capabilities(RuntimeProfile profile) {
  CapabilityDocument document{.runtime = std::string(nameOf(profile)), .operations = {}};
  // The setup operations are offered on the desktop only; a hosted bridge reports an empty list.
  if (profile == RuntimeProfile::desktop) {
    document.operations = {"setup.adapters.discover", "setup.adapter.install", "setup.adapter.login",
                           "setup.adapter.export-credential"};
  }
  return document;
}

// The view points into the static table, so it outlives the argument. An unknown adapter gives an
// empty view, by which validateTarget() recognizes it.
std::string_view adapterCLI(std::string_view adapterID) {
  auto id = text::trim(adapterID);
  auto found = std::find_if(std::begin(adapters), std::end(adapters), [&](const Adapter& row) { return row.id == id; });
  return found == std::end(adapters) ? std::string_view() : found->program;
}

bool needsCredential(const ExecutionTarget& target) {
  return target.backendID == "openrouter" || target.backendID == "opencode-go";
}

Result<> validateExecution(const BuildExecution& execution) {
  // The binding goes by position and so depends on the order of the members of BuildExecution.
  const auto& [version, agent, planner] = execution;
  if (version != bridgeProtocolVersion) return fail("unsupported bridge protocol version");
  TRY_IN("agent execution target", validateTarget(agent));
  if (needsCredential(agent) && !agent.credential) return fail("agent execution target requires a credential");

  // A blank adapter means that there is no separate planner, so its other fields aren't looked at.
  if (text::isBlank(planner.adapterID)) return {};
  TRY_IN("planner execution target", validateTarget(planner));
  // Adapter and backend must both match. If the agent runs codex-cli on openrouter with a
  // credential, a planner on the same pair needs none, but one with claude-code on openrouter is
  // refused, with or without a credential of its own.
  bool agentsServes = sameHarness(planner, agent) && agent.credential;
  if (needsCredential(planner) && !planner.credential && !agentsServes) {
    return fail("planner execution target requires a credential");
  }
  // The planner may carry a credential only as an equal copy of the agent's.
  if (planner.credential && !(agentsServes && planner.credential == agent.credential)) {
    return fail("independent planner credentials are not supported");
  }
  return {};
}

}  // namespace pelora

#include "agents/cli/agent_facts.h"

#include <algorithm>

namespace pelora::agents {

namespace {

// What all can do, and these besides.
runtime::RuntimeCapabilities with(std::initializer_list<bool runtime::RuntimeCapabilities::*> more) {
  runtime::RuntimeCapabilities capabilities{.textOutput = true,
                                            .tools = true,
                                            .imageInput = true,
                                            .sessions = true,
                                            .interrupt = true,
                                            .approvals = true,
                                            .questions = true};
  for (auto capability : more) capabilities.*capability = true;
  return capabilities;
}

}  // namespace

const std::vector<AgentFacts>& allAgents() {
  using Can = runtime::RuntimeCapabilities;
  static const std::vector<AgentFacts> agents = {
      {.name = "claude",
       .label = "Claude",
       .provider = "anthropic",
       .program = "claude",
       .chosenPath = &DevEnvironment::claudePath,
       .tried = {"2.0.0", "2.1.224"},
       .statusArguments = {"auth", "status"},
       .loginArguments = {},
       .needsHelper = true,
       .homes = {},
       .capabilities = with({&Can::structuredOutput, &Can::pdfInput, &Can::resume, &Can::steer})},
      {.name = "codex",
       .label = "Codex",
       .provider = "openai",
       .program = "codex",
       .chosenPath = &DevEnvironment::codexPath,
       .tried = {"0.1.0", "0.144.4"},
       .statusArguments = {"login", "status"},
       .loginArguments = {"login"},
       .homes = {},
       .capabilities = with({&Can::structuredOutput, &Can::resume, &Can::steer})},
      {.name = "cursor",
       .label = "Cursor",
       .provider = "cursor",
       .program = "cursor-agent",
       .chosenPath = &DevEnvironment::cursorPath,
       .tried = {"2026.03.11", "2026.07.09"},
       .statusArguments = {"status"},
       .loginArguments = {"login"},
       .homes = {{"HOME", "home"}, {"XDG_CONFIG_HOME", "home/.config"}, {"XDG_DATA_HOME", "home/.local/share"}},
       .capabilities = with({})},
      {.name = "opencode",
       .label = "OpenCode",
       .provider = "opencode",
       .program = "opencode",
       .chosenPath = &DevEnvironment::opencodePath,
       .tried = {"1.0.0", "1.18.2"},
       .statusArguments = {"auth", "list"},
       .loginArguments = {"auth", "login"},
       .silentWhenSignedOut = true,
       .homes = {{"OPENCODE_CONFIG_DIR", "config"}, {"XDG_DATA_HOME", "data"}, {"XDG_CACHE_HOME", "cache"}},
       .capabilities = with({&Can::pdfInput, &Can::resume, &Can::steer})},
  };
  return agents;
}

const AgentFacts& factsOf(std::string_view agent) {
  const auto& all = allAgents();
  auto found = std::find_if(all.begin(), all.end(), [&](const auto& facts) { return facts.name == agent; });
  return found == all.end() ? all.front() : *found;
}

}  // namespace pelora::agents

#include "agents/access/agent_facts.h"

#include <algorithm>

#include "base/process.h"
#include "base/product_settings.h"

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

fs::path SignInFile::path() const {
  fs::path chosen = environmentVariable(variable.c_str());
  return (chosen.empty() ? product::homeFolder() / folder : chosen) / name;
}

// Whoever adds an agent shall be asked for all that has no default.
#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wmissing-field-initializers"

const std::vector<AgentFacts>& allAgents() {
  using Can = runtime::RuntimeCapabilities;
  static const std::vector<AgentFacts> agents = {
      {.name = "claude",
       .label = "Claude",
       .adapterID = "claude-code",
       .backends = {"", "ambient", "openrouter"},
       .product = "Claude Code",
       .provider = "anthropic",
       .ownChoices = {"claude-code-cli", "default"},
       .fullNames = "claude-",
       .addsVersion = true,
       .program = "claude",
       .chosenPath = &DevEnvironment::claudePath,
       .tried = {"2.0.0", "2.1.224"},
       .statusArguments = {"auth", "status", "--json"},  // earlier ones would ask their model what "auth" is
       .signIn = SignInFile{.folder = ".claude",
                            .name = ".credentials.json",
                            .type = "claude_credentials",
                            .format = "claude.credentials-json.v1",
                            .variable = "CLAUDE_CONFIG_DIR",
                            .others = {"ANTHROPIC_API_KEY", "ANTHROPIC_AUTH_TOKEN", "CLAUDE_CODE_OAUTH_TOKEN",
                                       "CLAUDE_CODE_USE_BEDROCK", "CLAUDE_CODE_USE_VERTEX"}},
       .installLine = "npm install -g @anthropic-ai/claude-code",
       .chats = true,
       .needsHelper = true,
       .forgets = true,
       .canOnlyRead = true,
       .takesSessionID = true,
       .takesTools = true,
       .guard = Guard::questions,
       .capabilities = with({&Can::structuredOutput, &Can::pdfInput, &Can::resume, &Can::steer})},
      {.name = "codex",
       .label = "Codex",
       .adapterID = "codex-cli",
       .backends = {"", "ambient", "openrouter"},
       .product = "Codex",
       .programLabel = "Codex CLI",
       .provider = "openai",
       .ownChoices = {"codex-cli", "gpt-5-codex", "default"},
       .program = "codex",
       .chosenPath = &DevEnvironment::codexPath,
       .tried = {"0.1.0", "0.144.4"},
       .statusArguments = {"login", "status"},
       .loginArguments = {"login"},
       .signIn = SignInFile{.folder = ".codex",
                            .name = "auth.json",
                            .type = "codex_auth_json",
                            .format = "codex.auth-json.v1",
                            .variable = "CODEX_HOME",
                            .others = {"CODEX_API_KEY"}},
       .installLine = "npm install -g @openai/codex",
       .chats = true,
       .hasFastTier = true,
       .canOnlyRead = true,
       .takesTools = true,
       .thinksAloud = true,
       .guard = Guard::sandbox,
       .capabilities = with({&Can::structuredOutput, &Can::resume, &Can::steer})},
      {.name = "opencode",
       .label = "OpenCode",
       .adapterID = "opencode",
       .backends = {"ambient", "local", "opencode-go", "openrouter"},
       .product = "OpenCode",
       .provider = "opencode",
       .program = "opencode",
       .chosenPath = &DevEnvironment::opencodePath,
       .tried = {"1.0.0", "1.18.2"},
       .statusArguments = {"auth", "list"},
       .loginArguments = {"auth", "login"},
       .silentWhenSignedOut = true,
       .forgets = true,
       .isEngine = true,
       .guard = Guard::questions,
       .homes = {{"OPENCODE_CONFIG_DIR", "config"}, {"XDG_DATA_HOME", "data"}, {"XDG_CACHE_HOME", "cache"}},
       .capabilities = with({&Can::pdfInput, &Can::resume, &Can::steer})},
      {.name = "cursor",
       .label = "Cursor",
       .adapterID = "cursor-agent",
       .backends = {"", "ambient"},
       .product = "Cursor",
       .provider = "cursor",
       .program = "cursor-agent",
       .chosenPath = &DevEnvironment::cursorPath,
       .tried = {"2026.03.11", "2026.07.09"},
       .statusArguments = {"status"},
       .loginArguments = {"login"},
       // Downloaded whole before any of it runs: half a script may do harm, and none would pass for a success.
       .installLine =
           R"(bash -c 'script=$(curl -fsS https://cursor.com/install) && test "$script" && bash <<< "$script"')",
       .canOnlyRead = true,
       .homes = {{"HOME", "home"}, {"XDG_CONFIG_HOME", "home/.config"}, {"XDG_DATA_HOME", "home/.local/share"}},
       .capabilities = with({})},
  };
  return agents;
}

#pragma GCC diagnostic pop

const AgentFacts* findAgent(std::string_view name) {
  const auto& all = allAgents();
  auto found = std::find_if(all.begin(), all.end(), [&](const auto& agent) { return agent.name == name; });
  return found == all.end() ? nullptr : &*found;
}

const AgentFacts& factsOf(std::string_view agent) {
  const auto* found = findAgent(agent);
  return found ? *found : allAgents().front();
}

Result<> checkAgent(std::string_view cli) {
  if (findAgent(cli)) return {};
  return fail("unsupported cli: {} (expected claude, codex, cursor, or opencode)", cli);
}

Result<> checkSupportedCLI(std::string_view cli) {
  const auto* agent = findAgent(cli);
  if (!agent || !agent->chats) return fail("unsupported cli: {} (expected claude or codex)", cli);
  return {};
}

std::string providerInstanceOf(std::string_view agent) { return fmt::format("{}-desktop", agent); }

}  // namespace pelora::agents

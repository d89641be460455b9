#include "agents/turns/agent_command_line.h"

#include <iterator>

#include "agents/access/agent_facts.h"
#include "agents/adapters/claude/claude_protocol.h"
#include "agents/adapters/claude/claude_settings.h"
#include "agents/adapters/codex/codex_snapshots.h"
#include "agents/adapters/turn_needs.h"
#include "base/json.h"
#include "base/json_object.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using Words = std::vector<std::string>;

std::optional<ClaudeToolServer> toolServerOf(const CLITurn& turn) {
  if (turn.tools.empty() || turn.access == CLIAccess::none) return {};
  return ClaudeToolServer{.command = turn.tools.front(), .arguments = Words(turn.tools.begin() + 1, turn.tools.end())};
}

void add(Words& words, std::initializer_list<std::string> more) { words.insert(words.end(), more); }

// Another service names its own model, if any; codex refuses to be told two.
ModelService serviceOf(const CLITurn& turn) {
  auto service = turn.service;
  if (service.model.empty()) service.model = normalizeSubscriptionCLIModel(turn.agent, turn.model);
  return service;
}

// For what somebody has typed. As a word of its own, "--share" would be an option.
void addOption(Words& words, const std::string& name, const std::string& value) {
  if (value.empty()) return;
  value.starts_with('-') ? add(words, {fmt::format("{}={}", name, value)}) : add(words, {name, value});
}

void addModel(Words& words, const CLITurn& turn) {
  if (!turn.service.active()) addOption(words, "--model", normalizeSubscriptionCLIModel(turn.agent, turn.model));
}

// For programs that would take some prompts for options, or for commands of their own.
std::string plainPrompt(const CLITurn& turn) {
  auto prompt = promptWithImages(turn.prompt, turn.images);
  if (prompt.starts_with('-') || prompt.starts_with('/')) prompt.insert(0, "\n");
  return prompt;
}

// Where nobody can be asked, claude finds no secrets.
Secrets secretsFor(CLIAccess access) {
  if (access == CLIAccess::everything) return Secrets::open;
  return access == CLIAccess::read ? Secrets::hidden : Secrets::asked;
}

CLIInvocation claudeInvocation(const CLITurn& turn) {
  CLIInvocation invocation{
      .arguments = {"-p"}, .input = plainPrompt(turn), .variables = openRouterCLIEnv("claude", serviceOf(turn))};
  // It tries a service that fails eleven times, for three minutes. In a chat somebody waits, and can ask again.
  bool isChat = turn.access == CLIAccess::none || turn.access == CLIAccess::ask;
  if (isChat && turn.service.active()) invocation.variables["CLAUDE_CODE_MAX_RETRIES"] = "4";
  auto& words = invocation.arguments;
  addModel(words, turn);
  addOption(words, "--effort", effortToName(turn.reasoningEffort));
  if (!turn.session.empty()) add(words, {turn.resume ? "--resume" : "--session-id", turn.session});
  // Without these it is silent until its turn ends.
  add(words, {"--output-format", "stream-json", "--verbose", "--include-partial-messages"});

  // A repository's own settings could send the sign-in elsewhere, run programs and switch questions off. Without them
  // its CLAUDE.md is read only from folders that are named.
  add(words, {"--setting-sources", "", "--settings", claudeSettings(secretsFor(turn.access)), "--strict-mcp-config",
              "--add-dir", "."});
  invocation.variables.merge(claudeVariables());
  // It would send every file that the prompt names as "@~/.ssh/id_rsa", also where a page of the wiki does, and
  // unasked.
  invocation.variables["CLAUDE_CODE_DISABLE_ATTACHMENTS"] = "1";
  if (!turn.images.empty()) words.push_back(turn.images.front().parent_path());

  if (turn.access == CLIAccess::none) add(words, {"--tools", ""});
  // As codex does. It would ask for all that lies outside of its folder, and nobody is there.
  if (turn.access == CLIAccess::read) add(words, {"--allowedTools", "Read(//**)"});
  // Of shell commands the rules for permissions allow many unasked.
  if (turn.access == CLIAccess::ask) {
    add(words, {"--tools", "Read,Glob,Grep,Edit,Write,NotebookEdit,WebFetch,WebSearch"});
  }
  if (turn.access == CLIAccess::everything) add(words, {"--dangerously-skip-permissions"});
  if (turn.access == CLIAccess::edit) {
    invocation.variables[claudeStaysInFolder] = "1";
    add(words, {"--append-system-prompt", claudeStaysInFolderWords});
  }
  auto tools = toolServerOf(turn);
  if (!tools) return invocation;
  invocation.variables["MCP_TIMEOUT"] = "60000";  // ms, and no longer; else claude goes on without them after 30 s
  add(words, {"--mcp-config", json::encode(json::object("mcpServers", json::object("pelora", *tools))),
              "--allowedTools", "mcp__pelora"});
  if (turn.access == CLIAccess::ask || turn.access == CLIAccess::edit) {
    add(words, {"--permission-prompt-tool", "mcp__pelora__request_permission"});
    // It would reach the user as an empty request for a permission; the bridge has a tool to ask with.
    add(words, {"--disallowedTools", "AskUserQuestion"});
  }
  return invocation;
}

// All of them stand before "exec": with one behind it, codex drops these.
void addCodexSettings(Words& words, const CLITurn& turn) {
  auto add = [&](std::string_view name, const auto& value) {
    words.insert(words.end(), {"-c", fmt::format("{}={}", name, json::encode(value))});  // lists are JSON in TOML, too
  };
  if (auto effort = effortToName(turn.reasoningEffort); !effort.empty()) add("model_reasoning_effort", effort);
  auto tier = normalizeServiceTier(turn.agent, turn.serviceTier);
  if (!tier.empty()) add("service_tier", tier);
  words.insert(words.end(), {"-c", noCodexSnapshots});
  // Users let its sandbox reach the network, for packages. By that a command also reaches what listens on this machine,
  // the bridge among them, and has programs run outside.
  add("sandbox_workspace_write.network_access", false);
  auto tools = toolServerOf(turn);
  if (!tools) return;
  add("mcp_servers.pelora.command", tools->command);
  add("mcp_servers.pelora.args", tools->arguments);
  add("mcp_servers.pelora.default_tools_approval_mode", "approve");
  add("mcp_servers.pelora.required", true);
  add("mcp_servers.pelora.startup_timeout_sec", slowestToolServer);
  add("mcp_servers.pelora.tool_timeout_sec", longestToolCall);
}

CLIInvocation codexInvocation(const CLITurn& turn) {
  CLIInvocation invocation{.arguments = openRouterCLIArgs("codex", serviceOf(turn)),
                           .input = turn.prompt,
                           .variables = openRouterCLIEnv("codex", serviceOf(turn))};
  auto& words = invocation.arguments;
  addCodexSettings(words, turn);
  if (turn.access == CLIAccess::everything) {
    add(words, {"--dangerously-bypass-approvals-and-sandbox", "exec"});
  } else {
    add(words, {"-a", "never", "exec", "--sandbox", turn.access == CLIAccess::edit ? "workspace-write" : "read-only"});
  }
  for (const auto& image : turn.images) add(words, {"--image", image});  // takes all up to the next option
  addModel(words, turn);
  add(words, {"--skip-git-repo-check", "--json"});

  if (turn.ephemeral) words.push_back("--ephemeral");

  // Options that stand behind "resume" are others: it has no sandbox.
  if (turn.resume) words.push_back("resume");
  words.push_back("--");
  if (turn.resume) words.push_back(turn.session);
  words.push_back("-");
  return invocation;
}

CLIInvocation cursorInvocation(const CLITurn& turn) {
  constexpr std::size_t longestArgument = 120'000;  // Linux takes none of 128 KiB or more
  CLIInvocation invocation{.arguments = {"-p"}};
  auto& words = invocation.arguments;
  if (turn.access >= CLIAccess::edit) words.push_back("--force");
  add(words, {"--output-format", "text"});
  addModel(words, turn);
  auto prompt = plainPrompt(turn);
  bool isLong = prompt.size() >= longestArgument;
  (isLong ? invocation.input : words.emplace_back()).swap(prompt);
  return invocation;
}

CLIInvocation opencodeInvocation(const CLITurn& turn) {
  CLIInvocation invocation{.arguments = {"--pure", "run", "--format", "json"}, .input = turn.prompt};
  auto& words = invocation.arguments;
  addModel(words, turn);
  addOption(words, "--variant", effortToName(turn.reasoningEffort));
  for (const auto& image : turn.images) add(words, {"--file", image});
  // Its own settings could allow everything and send the sign-in elsewhere.
  if (turn.access != CLIAccess::everything) invocation.variables["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
  if (turn.access == CLIAccess::none) invocation.variables["OPENCODE_PERMISSION"] = R"({"*":"deny"})";
  if (turn.access == CLIAccess::read || turn.access == CLIAccess::ask) {
    invocation.variables["OPENCODE_PERMISSION"] =
        R"({"*":"deny","read":{"*":"allow","*.env":"deny","*.env.*":"deny"},"glob":"allow","grep":"allow",)"
        R"("list":"allow","external_directory":"allow"})";
  }
  return invocation;
}

}  // namespace

CLIInvocation cliInvocation(const CLITurn& turn) {
  if (turn.agent == "codex") return codexInvocation(turn);
  if (turn.agent == "cursor") return cursorInvocation(turn);
  if (turn.agent == "opencode") return opencodeInvocation(turn);
  return claudeInvocation(turn);
}

std::string promptWithImages(std::string prompt, const std::vector<fs::path>& images) {
  if (!images.empty()) prompt += "\n\nAttached screenshots are available as files. Inspect them as image input:";
  for (const auto& image : images) prompt += "\n- " + image.string();
  return prompt;
}

std::string normalizeCLI(std::string_view agent) {
  auto name = text::lower(text::trim(agent));
  return name.empty() ? "claude" : name;
}

std::string normalizeSubscriptionCLIModel(std::string_view agent, std::string_view model) {
  model = text::trim(model);
  return text::isOneOf(model, factsOf(agent).ownChoices) ? "" : std::string(model);
}

std::string normalizeReasoningEffort(std::string_view effort) {
  auto word = text::lower(text::trim(effort));
  return word == "disable" || word == "disabled" ? "off" : word;
}

std::string effortToName(std::string_view effort) {
  auto word = normalizeReasoningEffort(effort);
  return word == "off" ? "" : word;
}

std::string normalizeServiceTier(std::string_view agent, std::string_view tier) {
  return agent == "codex" && text::lower(text::trim(tier)) == "fast" ? "fast" : "";
}

}  // namespace pelora::agents

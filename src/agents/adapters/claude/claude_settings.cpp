#include "agents/adapters/claude/claude_settings.h"

#include <algorithm>

#include "agents/access/agent_facts.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

std::string fileOfUser(const char* name) {
  return files::read(factsOf("claude").signIn->path().replace_filename(name)).value_or("");
}

ClaudeSettings settingsIn(std::string_view text) {
  return json::decode<ClaudeSettings>(text).value_or(ClaudeSettings());
}

// Claude takes numbers for texts, too.
std::string textOf(const json::Raw& value) { return json::decode<std::string>(value.text).value_or(value.text); }

}  // namespace

std::string claudeSettings(Secrets secrets, const std::vector<std::string>& askedTools, ClaudeSettings others) {
  // Claude, its sub-agents and its workflows can go to a worktree of their own, whose changes nobody would see. This
  // makes that fail, and tells them why.
  constexpr auto hooks = R"({"WorktreeCreate":[{"hooks":[{"type":"command","command":)"
                         R"("echo Work in the folder at hand: changes made elsewhere would be lost. >&2; exit 1"}]}]})";
  std::map<std::string, std::vector<std::string>> permissions;
  // The first goes to any other worktree of the project, the others wake a program that has ended by then.
  auto& denied = permissions["deny"] = {"EnterWorktree", "CronCreate", "ScheduleWakeup"};
  if (secrets == Secrets::hidden) denied.insert(denied.end(), {"Read(//**/.env)", "Read(//**/.env.*)"});
  if (secrets == Secrets::asked) {
    auto& asked = permissions["ask"] = {"Read(**/.env)", "Read(**/.env.*)", "Bash(* .env*)", "Bash(*/.env*)"};
    asked.insert(asked.end(), askedTools.begin(), askedTools.end());
  }
  others["hooks"] = {hooks};
  others["permissions"] = {json::encode(permissions)};
  return json::encode(others);
}

ClaudeModelAccess ClaudeModelAccess::ofUser() {
  ClaudeModelAccess access;
  auto all = settingsIn(fileOfUser("settings.json"));
  for (const auto& [name, value] : settingsIn(all["env"].text)) access.variables[name] = textOf(value);
  access.variables.erase("PATH");  // claude takes it by itself, once it has been found
  for (const auto* name : {"model", "modelOverrides"}) {
    if (all.contains(name)) access.settings[name] = all[name];
  }
  // Such a command may hold the key itself, and other users can read arguments.
  for (const auto* name : {"apiKeyHelper", "awsAuthRefresh", "awsCredentialExport", "gcpAuthRefresh"}) {
    if (!all.contains(name)) continue;
    access.variables[name] = textOf(all[name]);
    access.settings[name] = {fmt::format(R"("eval \"${}\"")", name)};
  }
  return access;
}

bool ClaudeModelAccess::hasSignIn() const {
  constexpr const char* names[] = {"apiKeyHelper", "ANTHROPIC_API_KEY", "ANTHROPIC_AUTH_TOKEN",
                                   "CLAUDE_CODE_USE_BEDROCK", "CLAUDE_CODE_USE_VERTEX"};
  return std::ranges::any_of(names, [&](const auto* name) { return variables.contains(name); });
}

std::string claudeMemory() {
  auto words = text::trimmed(fileOfUser("CLAUDE.md"));
  return words.empty() ? "" : fmt::format("The user's instructions for all projects:\n\n{}\n\n---\n\n", words);
}

Variables claudeVariables() {
  return {
      // Also reads the CLAUDE.md of folders that are named with "--add-dir", where a repository's settings don't count.
      {"CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD", "1"},
      {"CLAUDE_CODE_DISABLE_BACKGROUND_TASKS", "1"},  // they would end with the turn
      // Its own limits, two minutes and at most ten, end tests and films.
      {"BASH_DEFAULT_TIMEOUT_MS", "600000"},
      {"BASH_MAX_TIMEOUT_MS", "86400000"},
  };
}

}  // namespace pelora::agents

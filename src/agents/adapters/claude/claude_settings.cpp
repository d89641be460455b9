#include "agents/adapters/claude/claude_settings.h"

#include <map>

#include "base/json.h"

namespace pelora::agents {

std::string claudeSettings(Secrets secrets, const std::vector<std::string>& askedTools) {
  // Claude, its sub-agents and its workflows can go to a worktree of their own, whose changes nobody would see. This
  // makes that fail, and tells them why.
  constexpr auto hooks = R"({"WorktreeCreate":[{"hooks":[{"type":"command","command":)"
                         R"("echo Work in the folder at hand: changes made elsewhere would be lost. >&2; exit 1"}]}]})";
  std::map<std::string, std::vector<std::string>> permissions;
  if (secrets == Secrets::hidden) permissions["deny"] = {"Read(//**/.env)", "Read(//**/.env.*)"};
  if (secrets == Secrets::asked) {
    auto& asked = permissions["ask"] = {"Read(**/.env)", "Read(**/.env.*)", "Bash(* .env*)", "Bash(*/.env*)"};
    asked.insert(asked.end(), askedTools.begin(), askedTools.end());
  }
  return fmt::format(R"({{"hooks":{},"permissions":{}}})", hooks, json::encode(permissions));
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

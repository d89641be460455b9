/*
 * Turns what a request permits into an ordered list of permission rules for a session, and derives
 * the bridge's server name, which one of these rules matches by its beginning.
 */
#include "agents/adapters/opencode/opencode_rules.h"

#include "base/crypto.h"
#include "base/text.h"

namespace pelora::agents {

std::vector<OpencodeRule> opencodeRules(const runtime::ExecutionRequest& request, Subagents subagents) {
  bool mayAsk = !request.isStructured(), mayChange = request.workspaceAccess != "read-only";
  auto asked = mayAsk ? "ask" : "deny", change = mayChange ? asked : "deny";
  // A bridge tool with an underscore in its name fits both "*_*" and "pelora-*"; the later row
  // allows it even in a read-only turn.
  const OpencodeRule rows[] = {
      {"*", "*", "allow"},  // first, as the last rule that fits counts
      {"question", "*", mayAsk ? "allow" : "deny"},
      {"*_*", "*", change},  // the tools of servers
      {"doom_loop", "*", asked},
      {"external_directory", "*", asked},
      {"external_directory", "*/opencode/tool-output/*", "allow"},  // long outputs of its own tools
      {"pelora-*", "*", "allow"},
      {"read", "*.env*", asked},
      {"read", "*.env.example", "allow"},
      {"edit", "*", change},
      {"bash", "*", asked},
      {"webfetch", "*", asked},
      {"websearch", "*", asked},
  };
  std::vector<OpencodeRule> rules;
  for (const auto& rule : rows) {
    // The denial goes before its own "ask": the later rule still has the agent ask, while a
    // sub-agent inherits the denial.
    if (rule.action == "ask" && subagents == Subagents::onlyObey) {
      rules.push_back({rule.permission, rule.pattern, "deny"});
    }
    rules.push_back(rule);
  }
  return rules;
}

std::string opencodeToolServer(std::string_view segmentID) {
  return "pelora-" + toHex(sha256(segmentID)).substr(0, 8);
}

}  // namespace pelora::agents

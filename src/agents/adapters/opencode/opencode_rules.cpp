#include "agents/adapters/opencode/opencode_rules.h"

#include <algorithm>

#include "agents/adapters/opencode/opencode_events.h"

namespace pelora::agents {

std::vector<OpencodeRule> opencodeRules(const runtime::ExecutionRequest& request, Subagents subagents) {
  using enum Permission;
  auto posture = postureOf(request);
  auto elsewhere = std::max(posture.others, ask), gitsOwn = std::min(posture.edits, posture.others);
  // OpenCode itself would follow any link, so it asks for each edit. Those within the folder then need no user.
  auto edits = posture.edits == yes && posture.others != yes ? harmless : posture.edits;
  bool mayAsk = !request.isStructured();
  struct Row {
    const char *permission, *pattern;
    Permission leave;
  };
  const Row rows[] = {
      {"*", "*", yes},  // first, as the last rule that fits counts
      {"question", "*", mayAsk ? yes : no},
      {"*_*", "*", posture.others},  // the tools of servers
      {"doom_loop", "*", elsewhere},
      {"external_directory", "*", elsewhere},
      {"external_directory", "*/opencode/tool-output/*", yes},  // long outputs of its own tools
      {"pelora-*", "*", yes},
      {"read", "*.env*", ask},
      {"read", "*.env.example", yes},
      {"edit", "*", edits},
      {"bash", "*", posture.commands},
      {"webfetch", "*", posture.web},
      {"websearch", "*", posture.web},
      {"edit", ".git", gitsOwn},
      {"edit", ".git/*", gitsOwn},
      {"edit", "*/.git", gitsOwn},
      {"edit", "*/.git/*", gitsOwn},
  };
  std::vector<OpencodeRule> rules;
  for (const auto& [permission, pattern, leave] : rows) {
    bool asks = mayAsk && (leave == ask || leave == harmless);
    if (asks && subagents == Subagents::onlyObey) rules.push_back({permission, pattern, "deny"});
    rules.push_back({permission, pattern, asks ? "ask" : leave == yes ? "allow" : "deny"});
  }
  return rules;
}

std::optional<Permission Posture::*> opencodeAskedFor(std::string_view permission) {
  if (permission == "read") return {};  // of secrets
  if (permission == "edit") return &Posture::edits;
  if (permission == "bash") return &Posture::commands;
  return permission == "webfetch" || permission == "websearch" ? &Posture::web : &Posture::others;
}

}  // namespace pelora::agents

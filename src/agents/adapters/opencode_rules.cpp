#include "agents/adapters/opencode_rules.h"

#include <algorithm>

namespace pelora::agents {

std::vector<OpencodeRule> opencodeRules(std::string_view name, bool mayAsk) {
  struct Posture {
    std::string_view name;
    const char *edit, *command, *web;
  };
  constexpr Posture postures[] = {
      {"read-only", "deny", "ask", "ask"},          {"ask", "ask", "ask", "ask"},
      {"auto-accept-edits", "allow", "ask", "ask"}, {"auto", "allow", "allow", "ask"},
      {"auto-outward", "allow", "allow", "allow"},
  };
  auto* posture = std::find_if(std::begin(postures), std::end(postures), [&](auto& one) { return one.name == name; });

  std::vector<OpencodeRule> rules;
  auto add = [&](const char* permission, const char* pattern, std::string_view action) {
    // Sub-agents only inherit what is denied: they must not do unasked what their agent has to ask for.
    if (action == "ask") rules.push_back({permission, pattern, "deny"});
    if (action != "ask" || mayAsk) rules.push_back({permission, pattern, std::string(action)});
  };
  add("edit", "*", posture->edit);
  add("bash", "*", posture->command);
  add("webfetch", "*", posture->web);
  add("websearch", "*", posture->web);
  if (posture->name == "auto") {
    for (const auto* outward : {"*git push*", "*curl *", "*wget *", "*ssh *", "*scp *", "*rsync *"}) {
      add("bash", outward, "ask");
    }
  }
  if (!mayAsk) {
    for (const auto* asking : {"question", "doom_loop", "external_directory"}) add(asking, "*", "deny");
    add("read", "*.env*", "deny");
  }
  return rules;
}

}  // namespace pelora::agents

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/tool_call.h"
#include "base/result.h"
#include "runtime/protocol/permission_posture.h"

namespace re2 {
class RE2;
}

// Which actions of a coding agent are allowed, denied or asked about.
namespace pelora::agents {

enum class PermissionVerdict { allow, deny, ask };
constexpr auto namesOf(PermissionVerdict) { return names("allow", "deny", "ask"); }

// The conditions of a rule. Every one that is set must hold.
struct RuleMatch {
  std::vector<std::string> tools;      // any of them, in any case
  std::optional<PathScope> pathScope;  // of a path that the call names; to be allowed, all must be there
  std::optional<bool> network;
  // Found anywhere in the shell line or in one of its commands; to be allowed, in each of them.
  std::shared_ptr<const re2::RE2> command;
  bool isEveryday = false;                             // all commands of the shell line are known, or build and test
  OutsideChange changesOutside = OutsideChange::none;  // as the signals have it
  std::int64_t sizeOver = 0;                           // bytes to be written
};

struct PermissionRule {
  RuleMatch match;
  PermissionVerdict verdict = PermissionVerdict::ask;
  std::string reason;
};

// Rules in order: the first that matches decides. The floor comes before those of any posture.
struct PermissionRuleset {
  std::vector<PermissionRule> safetyFloor;
  std::map<PermissionPosture, std::vector<PermissionRule>> postures;
};

// The posture of that name, in any case and with blanks around it; "auto" for any other name.
PermissionPosture normalizePosture(std::string_view name);

struct PermissionRuling {
  PermissionVerdict verdict = PermissionVerdict::ask;
  std::string reason = "No matching rule; asking to be safe.";
  bool isFloor = false;  // from a rule that holds in every posture
  bool isOwn = false;    // from this program's floor, not from the service's rules
};
PermissionRuling evaluate(const PermissionRuleset& ruleset, PermissionPosture posture,
                          const PermissionSignals& signals);

// The rules of this program. Their floor holds whatever the service allows.
const PermissionRuleset& defaultRuleset();
bool isReadOnlyTool(std::string_view tool);

// From the service's JSON. One bad rule refuses the whole ruleset.
Result<PermissionRuleset> parseRuleset(std::string_view text);
Result<> checkRuleset(std::string_view text);

}  // namespace pelora::agents

#include "agents/access/ruleset.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/json.h"

namespace pelora::agents {

namespace {

struct RuleJSON {
  std::vector<std::string> tools;
  std::string pathScope;
  std::optional<bool> network;
  std::string command;
  std::int64_t sizeOver = 0;
  std::string verdict, reason;

  void members(auto&& json) {
    json("tools", tools);
    json("pathScope", pathScope);
    json("network", network);
    json("command", command);
    json("sizeOver", sizeOver);
    json("verdict", verdict);
    json("reason", reason);
  }
};

struct RulesetJSON {
  std::vector<RuleJSON> safetyFloor;
  std::map<std::string, std::vector<RuleJSON>> postures;

  void members(auto&& json) {
    json("safetyFloor", safetyFloor);
    json("postures", postures);
  }
};

template <class Enum>
std::optional<Enum> known(std::string_view name) {
  return withName<Enum>(text::lower(text::trim(name)));
}

Result<std::shared_ptr<const re2::RE2>> compilePattern(const std::string& pattern) {
  if (text::isBlank(pattern)) return nullptr;
  auto compiled = std::make_shared<const re2::RE2>(pattern, re2::RE2::Quiet);
  if (!compiled->ok()) return fail("{}", compiled->error());
  return compiled;
}

Result<PermissionRule> compileRule(RuleJSON rule) {
  auto verdict = known<PermissionVerdict>(rule.verdict);
  if (!verdict) return fail("invalid verdict {}", text::quote(rule.verdict));
  auto command = TRY_IN("bad command regex", compilePattern(rule.command));
  std::optional<PathScope> scope;
  if (auto name = text::trim(rule.pathScope); !name.empty()) {
    scope = withName<PathScope>(name).value_or(PathScope::unknown);
  }
  return PermissionRule{.match = {.tools = std::move(rule.tools),
                                  .pathScope = scope,
                                  .network = rule.network,
                                  .command = std::move(command),
                                  .sizeOver = rule.sizeOver},
                        .verdict = *verdict,
                        .reason = std::move(rule.reason)};
}

Result<std::vector<PermissionRule>> compileRules(std::vector<RuleJSON> rules) {
  std::vector<PermissionRule> compiled;
  for (auto& rule : rules) {
    compiled.push_back(TRY_IN(fmt::format("rule {}", compiled.size()), compileRule(std::move(rule))));
  }
  return compiled;
}

bool matchesCommand(const re2::RE2& pattern, bool allows, const PermissionSignals& signals) {
  const auto& steps = signals.shell.steps;
  auto isFound = [&](const ShellStep& step) { return re2::RE2::PartialMatch(step.text, pattern); };
  bool isInLine = re2::RE2::PartialMatch(signals.command, pattern);
  bool isInStep = std::any_of(steps.begin(), steps.end(), isFound);
  if (!allows || !signals.isShell()) return isInLine || isInStep;
  // Quotes stand in the line only. A variable in front of the program may have the name of a harmless one.
  bool isWholeLine = steps.size() == 1 && text::trim(signals.command).starts_with(text::split(steps[0].text, " ")[0]);
  if (isWholeLine && isInLine) return true;
  return isInStep &&
         std::all_of(steps.begin(), steps.end(), [&](const auto& step) { return step.isKnown || isFound(step); });
}

bool matches(const PermissionRule& rule, const PermissionSignals& signals) {
  const auto& match = rule.match;
  auto isTool = [&](const std::string& tool) { return text::sameIgnoringCase(tool, signals.tool); };
  if (!match.tools.empty() && std::none_of(match.tools.begin(), match.tools.end(), isTool)) return false;
  const auto& scopes = signals.pathScopes;
  const auto& steps = signals.shell.steps;
  bool allows = rule.verdict == PermissionVerdict::allow;
  if (match.pathScope) {
    auto fitting = std::ranges::count(scopes, *match.pathScope);
    if (fitting == 0 || (allows && fitting < std::ssize(scopes))) return false;
  }
  if (match.network && *match.network != signals.network) return false;
  if (match.command && !matchesCommand(*match.command, allows, signals)) return false;
  auto isEveryday = [](const ShellStep& step) { return step.isKnown || step.isBuild; };
  if (match.isEveryday && !std::ranges::all_of(steps, isEveryday)) return false;
  if (match.changesOutside != OutsideChange::none && match.changesOutside != signals.shell.changesOutside) return false;
  return match.sizeOver <= 0 || signals.writeSize > match.sizeOver;
}

const PermissionRule* firstMatch(const std::vector<PermissionRule>& rules, const PermissionSignals& signals) {
  auto found = std::find_if(rules.begin(), rules.end(), [&](const auto& rule) { return matches(rule, signals); });
  return found == rules.end() ? nullptr : &*found;
}

}  // namespace

PermissionPosture normalizePosture(std::string_view name) {
  return known<PermissionPosture>(name).value_or(PermissionPosture::automatic);
}

PermissionRuling evaluate(const PermissionRuleset& ruleset, PermissionPosture posture,
                          const PermissionSignals& signals) {
  auto* own = firstMatch(defaultRuleset().safetyFloor, signals);
  auto* rule = firstMatch(ruleset.safetyFloor, signals);
  bool isFloor = own || rule;
  auto rules = ruleset.postures.find(posture);
  if (!rule && rules != ruleset.postures.end()) rule = firstMatch(rules->second, signals);
  // The service may forbid what this program would only ask about.
  if (own && (own->verdict == PermissionVerdict::deny || !rule || rule->verdict != PermissionVerdict::deny)) rule = own;
  if (!rule) return {};
  if (rule->verdict == PermissionVerdict::allow && (signals.isIncomplete || !signals.shell.isClear)) {
    return {PermissionVerdict::ask, "Not all of this call is known; confirm to let it run."};
  }
  return {rule->verdict, rule->reason, isFloor, rule == own};
}

Result<PermissionRuleset> parseRuleset(std::string_view text) {
  auto json = TRY_IN("ruleset JSON", json::decode<RulesetJSON>(text));
  PermissionRuleset ruleset;
  ruleset.safetyFloor = TRY_IN("safetyFloor", compileRules(std::move(json.safetyFloor)));
  for (auto& [name, rules] : json.postures) {
    auto compiled = TRY_IN("posture " + text::quote(name), compileRules(std::move(rules)));
    auto posture = known<PermissionPosture>(name);
    if (!posture) return fail("ruleset names unsupported posture {}", text::quote(name));
    if (!ruleset.postures.emplace(*posture, std::move(compiled)).second) {
      return fail("ruleset defines posture {} twice", text::quote(name));
    }
  }
  if (ruleset.postures.empty()) return fail("ruleset has no postures");
  return ruleset;
}

Result<> checkRuleset(std::string_view text) {
  TRY(parseRuleset(text));
  return {};
}

}  // namespace pelora::agents

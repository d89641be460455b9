#include "agents/access/ruleset.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/json.h"

namespace pelora::agents {

namespace {

constexpr std::string_view postures[] = {"ask", "auto-accept-edits", "auto", "auto-outward"};
constexpr std::string_view verdicts[] = {"allow", "deny", "ask"};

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

std::string normalized(std::string_view word) { return text::lower(text::trim(word)); }

std::optional<PermissionPosture> knownPosture(std::string_view name) {
  auto posture = normalized(name);
  return text::isOneOf(posture, postures) ? std::optional(posture) : std::nullopt;
}

Result<std::shared_ptr<const re2::RE2>> compilePattern(const std::string& pattern) {
  if (text::isBlank(pattern)) return nullptr;
  auto compiled = std::make_shared<const re2::RE2>(pattern, re2::RE2::Quiet);
  if (!compiled->ok()) return fail("{}", compiled->error());
  return compiled;
}

Result<PermissionRule> compileRule(RuleJSON rule) {
  auto verdict = normalized(rule.verdict);
  if (!text::isOneOf(verdict, verdicts)) return fail("invalid verdict {}", text::quote(rule.verdict));
  auto command = TRY_IN("bad command regex", compilePattern(rule.command));
  return PermissionRule{.match = {.tools = std::move(rule.tools),
                                  .pathScope = text::trimmed(rule.pathScope),
                                  .network = rule.network,
                                  .command = std::move(command),
                                  .sizeOver = rule.sizeOver},
                        .verdict = std::move(verdict),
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
  auto fitting = std::count(scopes.begin(), scopes.end(), match.pathScope);
  if (!match.pathScope.empty() && fitting == 0) return false;
  if (!match.pathScope.empty() && rule.verdict == "allow" && fitting < std::ssize(scopes)) return false;
  if (match.network && *match.network != signals.network) return false;
  if (match.command && !matchesCommand(*match.command, rule.verdict == "allow", signals)) return false;
  if (match.isKnown && !std::all_of(steps.begin(), steps.end(), [](const auto& step) { return step.isKnown; })) {
    return false;
  }
  if (!match.changesOutside.empty() && match.changesOutside != signals.shell.changesOutside) return false;
  return match.sizeOver <= 0 || signals.writeSize > match.sizeOver;
}

const PermissionRule* firstMatch(const std::vector<PermissionRule>& rules, const PermissionSignals& signals) {
  auto found = std::find_if(rules.begin(), rules.end(), [&](const auto& rule) { return matches(rule, signals); });
  return found == rules.end() ? nullptr : &*found;
}

}  // namespace

PermissionPosture normalizePosture(std::string_view name) { return knownPosture(name).value_or("auto"); }

PermissionRuling evaluate(const PermissionRuleset& ruleset, std::string_view posture,
                          const PermissionSignals& signals) {
  auto* own = firstMatch(defaultRuleset().safetyFloor, signals);
  auto* rule = firstMatch(ruleset.safetyFloor, signals);
  bool isFloor = own || rule;
  auto rules = ruleset.postures.find(normalizePosture(posture));
  if (!rule && rules != ruleset.postures.end()) rule = firstMatch(rules->second, signals);
  // The service may forbid what this program would only ask about.
  if (own && (own->verdict == "deny" || !rule || rule->verdict != "deny")) rule = own;
  if (!rule) return {};
  if (rule->verdict == "allow" && (signals.isIncomplete || !signals.shell.isClear)) {
    return {"ask", "Not all of this call is known; confirm to let it run."};
  }
  return {rule->verdict, rule->reason, isFloor, rule == own};
}

Result<PermissionRuleset> parseRuleset(std::string_view text) {
  auto json = TRY_IN("ruleset JSON", json::decode<RulesetJSON>(text));
  PermissionRuleset ruleset;
  ruleset.safetyFloor = TRY_IN("safetyFloor", compileRules(std::move(json.safetyFloor)));
  for (auto& [name, rules] : json.postures) {
    auto compiled = TRY_IN("posture " + text::quote(name), compileRules(std::move(rules)));
    auto posture = knownPosture(name);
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

#include "agents/access/ruleset.h"

#include <re2/re2.h>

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
                                  .pathScope = std::string(text::trim(rule.pathScope)),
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

}  // namespace

std::optional<PermissionPosture> knownPosture(std::string_view name) {
  auto posture = normalized(name);
  return text::isOneOf(posture, postures) ? std::optional(posture) : std::nullopt;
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

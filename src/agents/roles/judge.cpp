#include "agents/roles/judge.h"

#include <re2/re2.h>

#include <map>

#include "agents/roles/interview.h"
#include "agents/worktrees/project_commands.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

constexpr auto judgeInstructions =
    "You are a strict code reviewer. You get a spec, a list of acceptance criteria, a git diff and the latest test "
    "output. Decide for each criterion whether the diff satisfies it. Be conservative: when the diff does not clearly "
    "satisfy a criterion, mark it unmet. Reply only with JSON of the form "
    "{\"results\":[{\"id\": string, \"status\": \"met\"|\"unmet\", \"reason\": string}]}, with one entry per criterion "
    "id.";

constexpr auto judgeSchema =
    R"({"type":"object","additionalProperties":false,"required":["results"],"properties":{"results":{"type":"array",)"
    R"("items":{"type":"object","additionalProperties":false,"required":["id","status","reason"],"properties":{)"
    R"("id":{"type":"string"},"status":{"type":"string","enum":["met","unmet"]},"reason":{"type":"string"}}}}}})";

struct Verdict {
  std::string id, status, reason;

  void members(auto&& json) {
    json("id", id);
    json("status", status);
    json("reason", reason);
  }
};

struct JudgeReply {
  std::vector<Verdict> results;

  void members(auto&& json) { json("results", results); }
};

// What happens after a build, outside the code. "Users can merge two contacts" is work like any other.
bool isProcessCriterion(const std::string& text) {
  static const RE2 steps(
      "(?i)pull request|(open|raise) (a|the) pr|push (the|a) branch|passes ci|ci passes|ci green|code review|"
      "get review|review approv");
  static const RE2 release("(?i)\\b(merge|deploy)");
  static const RE2 places("(?i)\\b(prs?|branch(es)?|main|staging|production)\\b");
  return RE2::PartialMatch(text, steps) || (RE2::PartialMatch(text, release) && RE2::PartialMatch(text, places));
}

std::string judgeInput(std::string_view spec, const std::vector<AcceptanceCriterion>& criteria, std::string_view diff,
                       std::string_view testOutput) {
  std::string listed;
  for (const auto& criterion : criteria) listed += fmt::format("{}: {}\n", criterion.id, criterion.text);
  return fmt::format("SPEC:\n{}\n\nACCEPTANCE CRITERIA:\n{}\nGIT DIFF:\n{}\n\nTEST OUTPUT:\n{}\n", text::trim(spec),
                     listed, tailLines(diff, 400), tailLines(testOutput, 80));
}

std::map<std::string, Verdict> verdictsIn(std::string_view reply) {
  std::map<std::string, Verdict> verdicts;
  auto read = json::decode<JudgeReply>(extractJSONObject(reply));
  if (!read) return verdicts;
  for (auto& each : read->results) {
    bool isMet = text::sameIgnoringCase(text::trim(each.status), "met");
    verdicts[each.id] = {each.id, isMet ? "met" : "unmet", runtime::withoutSecrets(text::trim(each.reason))};
  }
  return verdicts;
}

}  // namespace

Judgement judgeCriteria(Roles& roles, const Context& context, const RoleTask& task, std::string_view spec,
                        const std::vector<AcceptanceCriterion>& criteria, std::string_view diff,
                        std::string_view testOutput) {
  Judgement judgement;
  std::vector<AcceptanceCriterion> open;
  for (const auto& criterion : criteria) {
    if (!isProcessCriterion(criterion.text)) open.push_back(criterion);
  }
  std::map<std::string, Verdict> verdicts;
  if (!open.empty()) {
    auto input = [&](auto&) { return judgeInput(spec, open, diff, testOutput); };
    auto answer = roles.ask(
        context, task, {.role = "judge", .instructions = judgeInstructions, .input = input, .schema = judgeSchema});
    judgement.couldRun = answer.content.has_value();
    if (answer.content) verdicts = verdictsIn(*answer.content);
    judgement.evidence = std::move(answer.evidence);
  }
  auto silence = judgement.couldRun ? "no verdict returned" : "judge unavailable: model error";
  for (const auto& [id, text] : criteria) {
    if (isProcessCriterion(text)) {
      judgement.results.push_back({id, text, "met", "handled automatically by the orchestrator after the build"});
    } else if (auto found = verdicts.find(id); found != verdicts.end()) {
      judgement.results.push_back({id, text, found->second.status, found->second.reason});
    } else {
      judgement.results.push_back({id, text, "unmet", silence});
    }
  }
  return judgement;
}

std::string verificationEvidence(std::string_view kind, std::string_view command, bool passed,
                                 std::string_view output) {
  if (text::isBlank(command)) return {};
  return fmt::format("{0} COMMAND: {1}\n{0} STATUS: {2}\n{0} OUTPUT:\n{3}", kind, command, passed ? "PASSED" : "FAILED",
                     tailLines(output, 80));
}

}  // namespace pelora::agents

#include "agents/roles/judge.h"

#include <re2/re2.h>

#include <map>

#include "agents/roles/cut_text.h"
#include "agents/worktrees/project_commands.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

constexpr auto judgeInstructions =
    "You are a strict code reviewer. You get a spec, a list of acceptance criteria, the latest test output, the "
    "last words of the agent that did the work, and a git diff. Decide for each criterion whether the diff satisfies "
    "it. Be conservative: when the diff does not clearly satisfy a criterion, mark it unmet. The agent's words are a "
    "claim and never show that anything was changed, works or was tested. They count only where a criterion asks for "
    "words instead of a change, such as an answer, an explanation or a review: then judge whether they are that. A "
    "criterion that only asks for a step after this build (to commit or push the "
    "work, open a pull request, merge, release or deploy it, or have it reviewed or pass CI) is met: others see to "
    "that. Reply only with JSON of the form "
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

  bool isMet() const { return text::sameIgnoringCase(text::trim(status), "met"); }
};

struct JudgeReply {
  std::vector<Verdict> results;

  void members(auto&& json) { json("results", results); }
};

// Whether it asks for a step after the build, in words that can't be about the project. The judge decides on the rest.
bool isProcessCriterion(const std::string& text) {
  static const RE2 step(
      "(?i)((open|merge) (a|the) (pull request|pr)|(the )?(pull request|pr) is merged|ci passes)\\.?");
  return RE2::FullMatch(text::onOneLine(text), step);
}

std::string judgeInput(std::string_view spec, const std::vector<CriterionResult>& results,
                       const std::vector<std::size_t>& open, std::string_view testOutput, std::string_view said) {
  std::string listed;
  for (std::size_t i = 0; i < open.size(); ++i) listed += fmt::format("c{}: {}\n", i + 1, results[open[i]].text);
  return fmt::format(
      "SPEC:\n{}\n\nACCEPTANCE CRITERIA:\n{}\nTEST OUTPUT:\n{}\n\nTHE AGENT'S LAST WORDS (a claim):\n"
      "{}\n\nGIT DIFF:\n",
      text::trim(spec), listed, tailLines(testOutput, 80), clampRunes(text::trim(said), 8000));
}

// By the names that judgeInput() gives to the criteria. Of two verdicts for one, the worse counts.
Result<std::map<std::string, Verdict>> verdictsIn(const Result<std::string>& answer) {
  if (!answer) return fail(answer.error());
  auto reply = TRY_IN("the judge's answer", json::decode<JudgeReply>(*answer));
  if (reply.results.empty()) return fail("the judge has answered without a verdict");
  std::map<std::string, Verdict> verdicts;
  for (const auto& each : reply.results) {
    auto [known, isNew] = verdicts.try_emplace(text::lower(text::trim(each.id)), each);
    if (!isNew && !each.isMet()) known->second = each;
  }
  return verdicts;
}

}  // namespace

Judgement judgeCriteria(Roles& roles, const Context& context, const RoleTask& task, std::string_view spec,
                        const std::vector<AcceptanceCriterion>& criteria, std::string_view diff,
                        std::string_view testOutput, std::string_view said) {
  Judgement judgement;
  std::vector<std::size_t> open;  // whoever asks may have given several criteria one name
  for (const auto& [id, text] : criteria) {
    bool isStep = isProcessCriterion(text);
    if (!isStep) open.push_back(judgement.results.size());
    judgement.results.push_back({id, text, isStep ? CriterionStatus::met : CriterionStatus::unmet,
                                 "handled automatically by the orchestrator after the build"});
  }
  if (open.empty()) return judgement;
  auto input = [&](auto&) { return judgeInput(spec, judgement.results, open, testOutput, said); };
  auto answer = roles.ask(
      context, task,
      {.role = "judge", .instructions = judgeInstructions, .input = input, .diff = diff, .schema = judgeSchema});
  const auto verdicts = verdictsIn(answer.content);
  if (!verdicts) judgement.failure = context.ended() ? "the build ended before" : verdicts.error().text();
  judgement.evidence = std::move(answer.evidence);
  for (std::size_t i = 0; i < open.size(); ++i) {
    auto& result = judgement.results[open[i]];
    result.reason = verdicts ? "no verdict returned" : "judge unavailable: model error: " + judgement.failure;
    if (!verdicts) continue;
    auto found = verdicts->find(fmt::format("c{}", i + 1));
    if (found == verdicts->end()) continue;
    if (found->second.isMet()) result.status = CriterionStatus::met;
    result.reason = runtime::sanitizeTextValueForWorkspace(text::trim(found->second.reason), {task.folder});
  }
  return judgement;
}

std::string verificationEvidence(std::string_view kind, std::string_view command, bool passed, std::string_view output,
                                 std::size_t lines) {
  if (text::isBlank(command)) return {};
  return fmt::format("{0} COMMAND: {1}\n{0} STATUS: {2}\n{0} OUTPUT:\n{3}", kind, command, passed ? "PASSED" : "FAILED",
                     tailLines(output, lines));
}

}  // namespace pelora::agents

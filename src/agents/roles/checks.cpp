/*
 * Judges a diff by several named checks, one model run for each, and gives an outcome for each
 * requested number. runCheckSkills looks up the check's text, checkContext puts it together with
 * the build output and guidance, and outcomeOf turns the judgement into passed or a reason.
 * Whatever prevents a verdict, be it a failed load, an unknown number or a failed run, counts as
 * not passed, so a check can't be skipped unnoticed.
 */
#include "agents/roles/checks.h"

#include "agents/roles/cut_text.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto checkInstructions =
    "You are a release gate running ONE named quality check over a git diff. The check's own instructions are given "
    "below under CHECK; they are the only bar you apply. Do not raise findings that the check does not ask about, "
    "however tempting: another gate covers general review. The build and tests have already run and their output is "
    "included, so judge the change, not whether it compiles. Reply with a one-line verdict first - exactly \"VERDICT: "
    "PASS\" or \"VERDICT: MUST-FIX\" - then, if must-fix, a bullet list of findings, each prefixed with a severity in "
    "brackets: \"[blocker]\", \"[major]\", or \"[minor]\". Say PASS when the diff satisfies this check. When in doubt, "
    "say MUST-FIX.";

// A check without a name is called by its number, such as "skill 7", so that reasons still tell
// which one it was.
std::string nameOf(const RoleSkill& check) {
  auto name = text::trimmed(check.name);
  return name.empty() ? fmt::format("skill {}", check.id) : name;
}

// Ends with the heading of the diff, since runCheckSkills hands over the diff itself separately.
// Text added after that heading would come between the two.
std::string checkContext(const RoleSkill& check, std::string_view verification, const std::vector<RoleSkill>& skills) {
  auto guidance = clampSkills(skills);
  if (!guidance.empty()) guidance = fmt::format("ORG CODING SKILLS (supplementary guidance):\n{}\n\n", guidance);
  auto body = text::trimmed(check.body);
  // A check with a name but no text still gets this far. The model is told to refuse, since
  // without a bar it might pass anything.
  if (body.empty()) body = "(this check has no instructions, so it cannot be judged: report MUST-FIX)";
  return fmt::format("{}CHECK - {}:\n{}\n\nBUILD AND TEST OUTPUT:\n{}\n\nGIT DIFF UNDER CHECK:\n", guidance,
                     nameOf(check), body, tailOr(verification, 120, "(no verification output was captured)"));
}

CheckSkillOutcome outcomeOf(const RoleSkill& check, const ReviewResult& result) {
  // Comes before the verdict, so that a run that failed is reported as such and not as a fault in
  // the change.
  if (result.error) return {check.id, false, "this check could not run on the device: " + result.error->text()};
  if (result.passed()) return {check.id, true, ""};
  std::vector<std::string> messages;
  for (const auto& finding : result.findings) {
    if (finding.isGrave()) messages.push_back(text::trimmed(finding.message));
  }
  // Happens when the verdict was negative but the findings were all minor or missing. The reason
  // must not be empty then.
  if (messages.empty()) return {check.id, false, nameOf(check) + " flagged the change without naming a finding"};
  return {check.id, false, fmt::format("{}: {}", nameOf(check), text::join(messages, "; "))};
}

}  // namespace

CheckOutcomes runCheckSkills(Roles& roles, const Context& context, const RoleTask& task,
                             const std::vector<std::uint64_t>& skillIDs, std::string_view diff,
                             std::string_view verification, const Result<std::vector<RoleSkill>>& checks,
                             const std::vector<RoleSkill>& others) {
  CheckOutcomes all;
  // Goes by the requested numbers, not by `checks`, so the outcomes keep their order and a number
  // given twice is judged twice.
  for (auto id : skillIDs) {
    if (!checks) {
      all.outcomes.push_back({id, false, "this check could not be loaded on the device: " + checks.error().text()});
      continue;
    }
    // A skill whose name and text are both blank counts as missing. With either of them it is
    // judged.
    auto check = std::ranges::find_if(
        *checks, [&](auto& each) { return each.id == id && !(text::isBlank(each.name) && text::isBlank(each.body)); });
    if (check == checks->end()) {
      all.outcomes.push_back({id, false, "this check is not available on the device"});
      continue;
    }
    // Refers to `check` and `verification` by reference, so it must not be kept beyond this round
    // of the loop.
    auto input = [&](const std::vector<RoleSkill>& skills) { return checkContext(*check, verification, skills); };
    auto result = runLifecycleJudgement(roles, context, task, checkInstructions, input, diff, others);
    all.outcomes.push_back(outcomeOf(*check, result));
    // Last, since it moves the evidence out of `result`. Checks without evidence add none, so
    // positions in `evidence` don't match those in `outcomes`.
    if (result.evidence) all.evidence.push_back(std::move(*result.evidence));
  }
  return all;
}

}  // namespace pelora::agents

#include "agents/roles/review.h"

#include <re2/re2.h>

#include "agents/repositories/git_command.h"
#include "agents/roles/cut_text.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestInput = 48'000;  // before the diff

constexpr std::string_view reviewInstructions =
    "You are a strict senior code reviewer acting as a release gate. You are reviewing a git diff produced by an "
    "autonomous coding agent against this repository's own quality bar: its coding conventions (the rules below), its "
    "CLAUDE.md project instructions, and its org coding skills. {} Look for convention violations, missing "
    "migration/seed steps, unsafe patterns, scope creep, and anything the rules forbid. Reply with a one-line verdict "
    "first - exactly \"VERDICT: PASS\" or \"VERDICT: MUST-FIX\" - then, if must-fix, a bullet list of findings, each "
    "prefixed with a severity in brackets: \"[blocker]\", \"[major]\", or \"[minor]\". Only say PASS when the diff "
    "fully "
    "respects the bar with no blocking issues. When in doubt, say MUST-FIX.";
constexpr auto afterTests =
    "The build already compiles and the tests already pass - your job is to judge whether the change is ACCEPTABLE to "
    "ship, not whether it runs.";
constexpr auto withoutTests = "No tests have run, so judge also whether the change can compile and run at all.";

std::string fileAt(const Context& context, const fs::path& folder, const std::string& revision, std::string_view path) {
  auto shown = gitRun(context, folder, {"cat-file", "blob", fmt::format("{}:{}", revision, path)});
  return shown.succeeded() ? shown.output : std::string();
}

std::string readBaseRules(const Context& context, const fs::path& folder, const std::string& baseBranch) {
  auto listed = gitRun(context, folder, {"ls-tree", "--name-only", "-z", baseBranch, "rules/"});
  if (!listed.succeeded()) return {};
  std::string rules;
  for (auto name : listedNames(listed.output)) {
    if (!name.ends_with(".md")) continue;
    auto text = fileAt(context, folder, baseBranch, name);
    if (!text::isBlank(text)) rules += fmt::format("### {}\n{}\n\n", name, text::trim(text));
  }
  return rules;
}

std::string reviewContext(const ReviewCriteria& criteria, const std::vector<RoleSkill>& skills) {
  auto guidance = clampSkills(skills);
  if (!guidance.empty()) guidance = fmt::format("\nORG CODING SKILLS (supplementary guidance):\n{}\n", guidance);
  return clampRunes(
      fmt::format("REPOSITORY CODING CONVENTIONS (rules/, from the base branch - the bar this change must meet):\n{}\n"
                  "\nCLAUDE.md PROJECT INSTRUCTIONS (from the base branch):\n{}\n"
                  "{}\nGIT DIFF UNDER REVIEW:\n",
                  tailOr(criteria.rules, 400, "(none provided)"), tailOr(criteria.claudeMd, 200, "(none provided)"),
                  guidance),
      longestInput);
}

Severity severityOf(std::string_view tag) {
  if (text::isOneOf(tag, {"block", "blocker", "critical"})) return Severity::blocker;
  return text::isOneOf(tag, {"low", "nit", "minor", "nitpick"}) ? Severity::minor : Severity::major;
}

// Lines such as "- [major] no test", but no links. Others read them, who have files of the folder elsewhere.
std::vector<ReviewFinding> findingsIn(std::string_view reply, const fs::path& folder) {
  static const RE2 finding(R"((?m)^[^a-zA-Z\[\n]*\[([^\]\n]+)\]([^(\n].*|)$)");
  std::vector<ReviewFinding> findings;
  std::string tag, message;
  for (re2::StringPiece rest(reply); RE2::FindAndConsume(&rest, finding, &tag, &message);) {
    auto severity = text::lower(text::trim(tag));
    if (severity == "x") continue;  // a ticked box
    findings.push_back({severityOf(severity), runtime::sanitizeTextValueForWorkspace(text::trim(message), {folder})});
  }
  return findings;
}

// What stands behind "verdict:" is one, perhaps on the next line; without that, "PASS" and the like alone on one. Each
// that is given has to be "PASS", without a condition right behind it.
bool saysPass(std::string_view reply) {
  static const RE2 named(
      R"((?im)^[\W_]*(?:(?:here|this|is|s|my|the|final|overall|review)[\W_]+)*verdict(?:[ *_]*(?:[^\w\s]|\n)| is\b))"
      R"([\W_]*(\w.*))");
  static const RE2 alone(
      R"((?im)^[\W_]*(?:result:[\W_]*)?(pass(?:ed|es review)?[\W_]*$|must.?fix|needs.?fix|fail|reject))");
  static const RE2 pass(R"((?is)pass(?:ed|es review)?\s*(?:$|with\b.*|[^\w\s/].*))");  // no "PASS if" or "PASS/FAIL"
  static const RE2 condition(R"((?i)^\w+\W+(?:but|if|only|until|unless|except|provided|with must.?fix)\b)");
  for (const auto* verdict : {&named, &alone}) {
    int given = 0, passed = 0;
    std::string said;
    for (re2::StringPiece rest(reply); RE2::FindAndConsume(&rest, *verdict, &said); ++given) {
      passed += RE2::FullMatch(said, pass) && !RE2::PartialMatch(said, condition);
    }
    if (given > 0) return passed == given;
  }
  return false;
}

}  // namespace

ReviewCriteria readBaseReviewCriteria(const Context& context, const fs::path& folder, const std::string& baseBranch) {
  auto base = text::trimmed(baseBranch);
  if (base.empty() || base.starts_with('-')) return {};
  return {readBaseRules(context, folder, base), fileAt(context, folder, base, "CLAUDE.md")};
}

ReviewResult runLifecycleReview(Roles& roles, const Context& context, const RoleTask& task, std::string_view diff,
                                const ReviewCriteria& criteria, const std::vector<RoleSkill>& skills) {
  auto input = [&](const std::vector<RoleSkill>& all) { return reviewContext(criteria, all); };
  auto instructions = fmt::format(reviewInstructions, criteria.isTested ? afterTests : withoutTests);
  return runLifecycleJudgement(roles, context, task, instructions, input, diff, skills);
}

ReviewResult runLifecycleJudgement(Roles& roles, const Context& context, const RoleTask& task,
                                   const std::string& instructions,
                                   std::function<std::string(const std::vector<RoleSkill>& skills)> input,
                                   std::string_view diff, const std::vector<RoleSkill>& skills) {
  auto answer = roles.ask(context, task,
                          {.role = "review",
                           .instructions = instructions,
                           .input = std::move(input),
                           .inputHasSkills = true,
                           .diff = diff,
                           .skills = skills,
                           .byAnother = true});
  ReviewResult result{.reviewer = answer.evidence.selectedProvider, .degraded = answer.evidence.degraded};
  if (answer.content) {
    result.findings = findingsIn(*answer.content, task.folder);
    bool hasGrave = std::ranges::any_of(result.findings, &ReviewFinding::isGrave);
    if (!hasGrave && saysPass(*answer.content)) result.verdict = ReviewVerdict::pass;
  } else {
    result.error = answer.content.error();
  }
  result.evidence = std::move(answer.evidence);
  return result;
}

std::string summarizeFindings(std::vector<ReviewFinding> findings) {
  std::ranges::stable_sort(findings, {}, &ReviewFinding::severity);
  std::vector<std::string> lines;
  for (const auto& [severity, message] : findings) lines.push_back(fmt::format("[{}] {}", nameOf(severity), message));
  return text::join(lines, "\n");
}

}  // namespace pelora::agents

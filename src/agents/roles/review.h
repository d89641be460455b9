#pragma once

#include "agents/roles/roles.h"

// The independent review: a model that rather hasn't written the change judges it by the rules of the repository and
// of the organisation.
namespace pelora::agents {

enum class Severity { blocker, major, minor };
constexpr auto namesOf(Severity) { return names("blocker", "major", "minor"); }

enum class ReviewVerdict { none, pass, mustFix };
constexpr auto namesOf(ReviewVerdict) { return names("", "pass", "must-fix"); }

struct ReviewFinding {
  Severity severity = Severity::major;
  std::string message;

  bool isGrave() const { return severity != Severity::minor; }

  void members(auto&& json) {
    json("severity", severity);
    json("message", message);
  }
};

struct ReviewResult {
  ReviewVerdict verdict = ReviewVerdict::mustFix;
  std::vector<ReviewFinding> findings;
  std::string reviewer;  // the provider's kind, such as "anthropic"; empty when none was found
  bool degraded = false;
  std::optional<LifecycleStageEvidence> evidence = {};
  std::optional<Error> error = {};  // why nobody has judged the change; for the user

  bool passed() const { return verdict == ReviewVerdict::pass; }
};

// The repository's own bar, as of the base branch: what the agent has changed of it doesn't count.
struct ReviewCriteria {
  std::string rules, claudeMd;
  bool isTested = true;  // else the reviewer has to see whether the change can work at all
};
ReviewCriteria readBaseReviewCriteria(const Context& context, const fs::path& folder, const std::string& baseBranch);

ReviewResult runLifecycleReview(Roles& roles, const Context& context, const RoleTask& task, std::string_view diff,
                                const ReviewCriteria& criteria, const std::vector<RoleSkill>& skills);

// The same pipeline for any other bar. `input` gets all skills of the role, and has to show them; the diff follows it.
ReviewResult runLifecycleJudgement(Roles& roles, const Context& context, const RoleTask& task,
                                   const std::string& instructions,
                                   std::function<std::string(const std::vector<RoleSkill>& skills)> input,
                                   std::string_view diff, const std::vector<RoleSkill>& skills);

// One line for each, the gravest first.
std::string summarizeFindings(std::vector<ReviewFinding> findings);

}  // namespace pelora::agents

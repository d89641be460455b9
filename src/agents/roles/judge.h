#pragma once

#include "agents/roles/roles.h"
#include "agents/run_record.h"

namespace pelora::agents {

enum class CriterionStatus { unmet, met };
constexpr auto namesOf(CriterionStatus) { return names("unmet", "met"); }

struct CriterionResult {
  std::string id, text;
  CriterionStatus status = CriterionStatus::unmet;
  std::string reason;

  bool isMet() const { return status == CriterionStatus::met; }

  void members(auto&& json) {
    json("id", id);
    json("text", text);
    json("status", status);
    json("reason", reason);
  }
};

struct Judgement {
  std::vector<CriterionResult> results;            // for each criterion, in their order
  std::optional<LifecycleStageEvidence> evidence;  // none when there was nothing to ask a model
  std::string failure;                             // why nobody could judge: all that is open is unmet then
};

// Which criteria the work meets. What happens outside the code, such as a merge, counts as met. `said` are the agent's
// last words, which may be all that was asked for.
Judgement judgeCriteria(Roles& roles, const Context& context, const RoleTask& task, std::string_view spec,
                        const std::vector<AcceptanceCriterion>& criteria, std::string_view diff,
                        std::string_view testOutput, std::string_view said);

// How a build's own command has ended, with the last lines of its output, for those who judge the work. `kind` is
// "BUILD" or "TEST". Empty without a command.
std::string verificationEvidence(std::string_view kind, std::string_view command, bool passed, std::string_view output,
                                 std::size_t lines);

}  // namespace pelora::agents

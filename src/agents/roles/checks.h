#pragma once

#include "agents/roles/review.h"

namespace pelora::agents {

struct CheckSkillOutcome {
  std::uint64_t skillID = 0;
  bool passed = false;
  std::string reason;  // why not

  void members(auto&& json) {
    json("skillId", skillID);
    json("passed", passed);
    json("reason", reason, json::OmitEmpty);
  }
};

struct CheckOutcomes {
  std::vector<CheckSkillOutcome> outcomes;       // one for each number, in their order
  std::vector<LifecycleStageEvidence> evidence;  // of those that a model has judged
};

// Each skill is one check of the change, and judged alone. `checks` has their texts, `others` come with each.
CheckOutcomes runCheckSkills(Roles& roles, const Context& context, const RoleTask& task,
                             const std::vector<std::uint64_t>& skillIDs, std::string_view diff,
                             std::string_view verification, const Result<std::vector<RoleSkill>>& checks,
                             const std::vector<RoleSkill>& others);

}  // namespace pelora::agents

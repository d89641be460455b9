#pragma once

#include "agents/roles/roles.h"
#include "agents/run_record.h"

namespace pelora::agents {

// A page that shows what a build will change, drawn by a model: whoever shows it keeps it apart from everything else.
// The error is for the user.
Result<std::string> authorPlanPreview(Roles& roles, const Context& context, const RoleTask& task, std::string_view spec,
                                      const std::vector<AcceptanceCriterion>& criteria);

}  // namespace pelora::agents

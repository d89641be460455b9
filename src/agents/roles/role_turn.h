#pragma once

#include "agents/roles/roles.h"
#include "agents/roles/runtime_selection.h"

namespace pelora::agents {

// One question to whoever was selected for a role.
struct LifecycleCompletionRequest {
  const RoleTask& task;
  const LifecycleResolvedProfile& profile;
  const LifecycleRuntimeSelection& selection;
  std::string role, instructions, input;
  std::string schema, proseAs;  // as of a RoleQuestion
};

// Has it answered in a turn of its own, which is recorded. Fills the evidence, also when that fails: then with the
// stage, unless nothing had begun.
Result<std::string> completeLifecycle(Bridge& bridge, runtime::Store& store, const Context& context,
                                      const LifecycleCompletionRequest& request, LifecycleStageEvidence& evidence);

}  // namespace pelora::agents

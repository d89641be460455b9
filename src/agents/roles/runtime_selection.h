#pragma once

#include "agents/roles/evidence.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

struct LifecycleRuntimeSelectionRequest {
  const LifecycleResolvedProfile& profile;
  const runtime::LifecycleProfileDelegation& delegation;
  // Used where the profile names nobody. Either may be empty.
  std::string fallbackProviderInstanceID, fallbackModelID;
  bool byAnother = false;  // by that one only if nobody else can
};

// Who carries out a role, and how.
struct LifecycleRuntimeSelection {
  runtime::Provider provider;
  std::string modelID;  // empty leaves the choice to the provider
  std::string reasoningEffort, serviceTier;
  std::map<std::string, std::string> controls;
  bool byService = false;  // under the delegation, with the very model that the executor names
};

// The evidence gets the selection, or why there is none.
Result<LifecycleRuntimeSelection> selectLifecycleRuntime(runtime::Adapters& adapters, const Context& context,
                                                         const LifecycleRuntimeSelectionRequest& request,
                                                         LifecycleStageEvidence& evidence);

}  // namespace pelora::agents

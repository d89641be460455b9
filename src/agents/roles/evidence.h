#pragma once

#include "agents/roles/lifecycle_profile.h"
#include "runtime/protocol/runtime_event.h"

namespace pelora::agents {

struct LifecycleCompletionFailure {
  std::string code;  // the stage that failed: "profile_resolution", "selection", "completion", …
  std::string message;

  void members(auto&& json) {
    json("Code", code);
    json("Message", message);
  }
};

// What was wanted of a role, and what has really run. It is kept however the role ended.
struct LifecycleStageEvidence {
  std::string role;
  LifecycleResolvedProfile profile;  // with whoever has taken the place of its executor, and without the skills' texts
  std::string selectedInstanceID, selectedProvider, selectedModel;
  runtime::LifecycleCompletionProvenance provenance;
  std::string selectionRejection;
  bool degraded = false;
  std::string degradedReason;
  std::string requestID, logicalConversationID, segmentID;
  std::optional<runtime::UsageEvent> usage;
  bool structuredRequested = false, structuredApplied = false;
  std::string appliedPermissionPosture, appliedWorkspaceAccess;
  bool workspaceMutationDetected = false;
  std::string terminalStatus;
  std::optional<LifecycleCompletionFailure> failure;
  std::string auditSessionID, auditSegmentID;

  void members(auto&& json) {
    json("role", role);
    json("profileSource", profile.sourceScope, json::OmitEmpty);
    json("taskOwnerUserId", profile.taskOwnerUserID, json::OmitEmpty);
    json("requestedExecutor", profile.requestedExecutor);
    json("effectiveExecutor", profile.effectiveExecutor);
    json("skills", profile.skills, json::OmitEmpty);
    json("requestedLimits", profile.requestedLimits);
    json("effectiveLimits", profile.effectiveLimits);
    json("limitClamps", profile.limitClamps, json::OmitEmpty);
    json("fieldProvenance", profile.fieldProvenance, json::OmitEmpty);
    json("rejectedOverrides", profile.rejectedOverrides, json::OmitEmpty);
    json("selectedInstanceId", selectedInstanceID, json::OmitEmpty);
    json("selectedProvider", selectedProvider, json::OmitEmpty);
    json("selectedModel", selectedModel, json::OmitEmpty);
    json("provenance", provenance);
    json("selectionRejection", selectionRejection, json::OmitEmpty);
    json("degraded", degraded, json::OmitEmpty);
    json("degradedReason", degradedReason, json::OmitEmpty);
    json("requestId", requestID, json::OmitEmpty);
    json("logicalConversationId", logicalConversationID, json::OmitEmpty);
    json("segmentId", segmentID, json::OmitEmpty);
    json("usage", usage, json::OmitEmpty);
    json("structuredRequested", structuredRequested);
    json("structuredApplied", structuredApplied);
    json("appliedPermissionPosture", appliedPermissionPosture, json::OmitEmpty);
    json("appliedWorkspaceAccess", appliedWorkspaceAccess, json::OmitEmpty);
    json("workspaceMutationDetected", workspaceMutationDetected, json::OmitEmpty);
    json("terminalStatus", terminalStatus, json::OmitEmpty);
    json("failure", failure, json::OmitEmpty);
    json("auditSessionId", auditSessionID, json::OmitEmpty);
    json("auditSegmentId", auditSegmentID, json::OmitEmpty);
  }
};

}  // namespace pelora::agents

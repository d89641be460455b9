#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "bridge/account.h"
#include "bridge/bridge.h"
#include "runtime/protocol/lifecycle_execution.h"

// Which model does a role, with what instructions and within which limits: the service knows what the user, the project
// and the organisation want, and answers with a profile.
namespace pelora::agents {

struct LifecycleProfileLimits {
  std::optional<std::int64_t> concurrency, delegationDepth, tokenLimit, timeLimitSeconds, costLimitMicros,
      compactionContextPercent, compactionTokenCeiling, compactionReserveTokens;

  void members(auto&& json) {
    json("Concurrency", concurrency, json::OmitEmpty);
    json("DelegationDepth", delegationDepth, json::OmitEmpty);
    json("TokenLimit", tokenLimit, json::OmitEmpty);
    json("TimeLimitSeconds", timeLimitSeconds, json::OmitEmpty);
    json("CostLimitMicros", costLimitMicros, json::OmitEmpty);
    json("CompactionContextPercent", compactionContextPercent, json::OmitEmpty);
    json("CompactionTokenCeiling", compactionTokenCeiling, json::OmitEmpty);
    json("CompactionReserveTokens", compactionReserveTokens, json::OmitEmpty);
  }
};

// A skill that the role must follow: with its own text, else the one that this machine has of it.
struct LifecycleProfileSkillReference {
  std::uint64_t aiSkillID = 0;
  std::optional<std::int64_t> pinnedVersion;
  std::int64_t position = 0, version = 0;
  std::string name, body, contentHash;

  void members(auto&& json) {
    json("AISkillID", aiSkillID);
    json("PinnedVersion", pinnedVersion, json::OmitEmpty);
    json("Position", position);
    json("Version", version, json::OmitEmpty);
    json("Name", name, json::OmitEmpty);
    json("Body", body, json::OmitEmpty);
    json("ContentHash", contentHash, json::OmitEmpty);
  }
};

struct LifecycleResolvedProfile {
  std::string role, sourceScope;
  std::uint64_t taskOwnerUserID = 0, tenantID = 0, aiProjectID = 0, conversationID = 0;
  std::string permissionPosture, workspaceAccess;
  runtime::LifecycleProfileExecutor requestedExecutor, effectiveExecutor;  // the second is blank when policy refuses
  std::vector<runtime::LifecycleProfileExecutor> approvedFallbackExecutors;
  std::vector<LifecycleProfileSkillReference> skills;
  LifecycleProfileLimits requestedLimits, effectiveLimits;
  json::Raw fieldProvenance, rejectedOverrides, limitClamps;  // for the evidence only; empty where there are none
  std::string governanceReason;

  void members(auto&& json) {
    json("Role", role);
    json("SourceScope", sourceScope);
    json("TaskOwnerUserID", taskOwnerUserID);
    json("TenantID", tenantID);
    json("AIProjectID", aiProjectID, json::OmitEmpty);
    json("ConversationID", conversationID, json::OmitEmpty);
    json("PermissionPosture", permissionPosture);
    json("WorkspaceAccess", workspaceAccess);
    json("RequestedExecutor", requestedExecutor);
    json("EffectiveExecutor", effectiveExecutor);
    json("ApprovedFallbackExecutors", approvedFallbackExecutors, json::OmitEmpty);
    json("Skills", skills);
    json("FieldProvenance", fieldProvenance, json::OmitEmpty);
    json("RejectedOverrides", rejectedOverrides, json::OmitEmpty);
    json("RequestedLimits", requestedLimits);
    json("EffectiveLimits", effectiveLimits);
    json("LimitClamps", limitClamps, json::OmitEmpty);
    json("GovernanceReason", governanceReason, json::OmitEmpty);
  }
};

// With a delegation the service is asked without a sign-in; else as `account`, which must still be signed in.
Result<LifecycleResolvedProfile> resolveLifecycleProfileForTask(const Bridge& bridge, const Context& context,
                                                                const Account& account, std::string_view role,
                                                                std::uint64_t conversationID,
                                                                const runtime::LifecycleProfileDelegation& delegation);

// What a role's call is filed under: "conversation", "project" or "user", and its number.
struct LifecycleResource {
  std::string type, reference;
};
LifecycleResource lifecycleProfileResource(const LifecycleResolvedProfile& profile);

}  // namespace pelora::agents

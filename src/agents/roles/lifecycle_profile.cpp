#include "agents/roles/lifecycle_profile.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora::agents {

namespace {

bool isFor(const LifecycleResolvedProfile& profile, std::string_view role, std::uint64_t conversationID) {
  return text::sameIgnoringCase(text::trim(profile.role), text::trim(role)) && profile.conversationID == conversationID;
}

// These go into the evidence, which leaves out empty ones.
void dropEmpty(json::Raw& raw) {
  if (raw.text == "null" || raw.text == "[]" || raw.text == "{}") raw.text.clear();
}

LifecycleResolvedProfile withoutEmpty(LifecycleResolvedProfile profile) {
  for (auto* raw : {&profile.fieldProvenance, &profile.rejectedOverrides, &profile.limitClamps}) dropEmpty(*raw);
  return profile;
}

Result<LifecycleResolvedProfile> askByDelegation(const Context& context, const std::string& role,
                                                 std::uint64_t conversationID,
                                                 const runtime::LifecycleProfileDelegation& delegation) {
  if (!delegation.complete() || conversationID == 0) return fail("lifecycle profile delegation is incomplete");
  const http::ClientRequest request = {.method = "POST",
                                       .url = delegation.url,
                                       .headers = {{"Content-Type", "application/json"},
                                                   {"X-Code-Agent-Lifecycle-Profile-Token", delegation.token},
                                                   {"X-Code-Agent-Tenant", lifecycleDelegationTenant(delegation)}},
                                       .body = json::encode(json::object("Role", role)),
                                       .time = 30s,
                                       .longestBody = 1 << 20};
  auto answer = TRY_IN("resolve delegated lifecycle profile", http::fetch(context, request));
  if (answer.status != 200) {
    answer.body.clear();  // it may repeat the token
    return fail("resolve delegated lifecycle profile {}", refusalText(answer));
  }
  auto profile =
      TRY_IN("decode delegated lifecycle profile", json::decode<LifecycleResolvedProfile>(std::move(answer.body)));
  if (!isFor(profile, role, conversationID)) {
    return fail("delegated lifecycle profile target does not match its request");
  }
  return profile;
}

Result<LifecycleResolvedProfile> askAsUser(const Bridge& bridge, const Context& context, const Account& account,
                                           const std::string& role, std::uint64_t conversationID) {
  if (account.userID == 0 || role.empty()) return fail("lifecycle profile target is incomplete");
  auto session = TRY(signedIn(bridge, account));
  auto answer = TRY_IN(
      "resolve lifecycle profile",
      cloudPost(context, session, product::cloud::lifecycleProfiles,
                json::encode(json::object("Role", role, "TargetType", conversationID == 0 ? "user" : "conversation",
                                          "TargetID", conversationID))));
  auto profile = TRY_IN("decode lifecycle profile", json::decode<LifecycleResolvedProfile>(std::move(answer)));
  if (!isFor(profile, role, conversationID) || profile.taskOwnerUserID != account.userID) {
    return fail("resolved lifecycle profile target does not match its request");
  }
  if (text::isBlank(profile.permissionPosture) || text::isBlank(profile.workspaceAccess)) {
    return fail("resolved lifecycle profile is incomplete");
  }
  return profile;
}

}  // namespace

Result<LifecycleResolvedProfile> resolveLifecycleProfileForTask(const Bridge& bridge, const Context& context,
                                                                const Account& account, std::string_view role,
                                                                std::uint64_t conversationID,
                                                                const runtime::LifecycleProfileDelegation& delegation) {
  auto asked = text::lower(text::trim(role));
  auto profile = delegation.present() ? askByDelegation(context, asked, conversationID, delegation)
                                      : askAsUser(bridge, context, account, asked, conversationID);
  return std::move(profile).map(withoutEmpty);
}

LifecycleResource lifecycleProfileResource(const LifecycleResolvedProfile& profile) {
  if (profile.conversationID != 0) return {"conversation", std::to_string(profile.conversationID)};
  if (profile.aiProjectID != 0) return {"project", std::to_string(profile.aiProjectID)};
  return {"user", std::to_string(profile.taskOwnerUserID)};
}

}  // namespace pelora::agents

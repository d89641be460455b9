#include "runtime/execution_authorization.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "runtime/offline_grant.h"
#include "runtime/protocol/permission_posture.h"

namespace pelora::runtime {

namespace {

// What the service said last, and about whom.
struct Permission {
  std::string service;
  std::uint64_t tenantID = 0, userID = 0;
  bool unchecked = false;  // this service asks no more than that somebody is signed in
  std::optional<OfflineRuntimeGrant> grant;
  std::string signingPublicKey;

  Account account() const { return {service, tenantID, userID}; }

  void members(auto&& json) {
    json("Service", service);
    json("TenantID", tenantID);
    json("UserID", userID);
    json("Unchecked", unchecked, json::OmitEmpty);
    json("Grant", grant, json::OmitEmpty);
    json("SigningPublicKey", signingPublicKey, json::OmitEmpty);
  }
};

// Whether it has a grant that covers the account while the service can't be reached.
bool grants(const Permission& said, Bridge& bridge, const Account& account, std::string_view permissionPosture) {
  if (!said.grant || !verifyOfflineRuntimeGrant(*said.grant, said.signingPublicKey)) return false;
  const auto& grant = *said.grant;
  auto now = Time::now();
  return grant.version == 1 && grant.tenantID == account.tenantID && grant.ownerUserID == account.userID &&
         grant.installID == bridge.device().installID() && grant.issuedAt <= now && now < grant.expiresAt &&
         (grant.allowOutward || permissionPosture != nameOf(PermissionPosture::outward));
}

fs::path fileOf(Bridge& bridge) { return bridge.config()->dataFolder() / "ai-runtime-offline-grant.json"; }

// None that was about another account.
std::optional<Permission> remembered(Bridge& bridge, const Account& account) {
  auto text = files::read(fileOf(bridge));
  auto said = json::decode<Permission>(text.value_or("{}"));
  return said && said->account() == account ? std::optional(std::move(*said)) : std::nullopt;
}

// Without the file a turn only has to wait for the service.
void remember(Bridge& bridge, const Account& account, Permission said) {
  std::tie(said.service, said.tenantID, said.userID) = std::tie(account.service, account.tenantID, account.userID);
  auto text = json::encode(said);
  auto file = fileOf(bridge);
  if (files::read(file).value_or("") == text) return;
  orLog("keep AI runtime authorization", files::replace(file, text));
}

// A valid grant outlives an answer without one.
void rememberGrant(Bridge& bridge, const Account& account, Permission said) {
  said.unchecked = false;
  if (!grants(said, bridge, account, {})) {
    auto before = remembered(bridge, account);
    if (before && grants(*before, bridge, account, {})) return;
  }
  remember(bridge, account, std::move(said));
}

}  // namespace

Result<> authorizeExecution(const Context& context, Bridge& bridge, const Account& account,
                            std::string_view permissionPosture, Duration patience, Duration patienceWhenAllowed) {
  auto session = sessionOf(*bridge.config());
  if (session.token.empty() || session.account != account) return needsSignIn();
  if (authorizedOfflineUntil(bridge, account, permissionPosture)) patience = patienceWhenAllowed;
  auto answer = remoteHostRequest(context.within(patience), session, "POST", product::cloud::runtimeAuthorization,
                                  json::encode(json::object("InstallID", bridge.device().installID())));
  if (answer) {
    rememberGrant(bridge, account, json::decode<Permission>(*answer).value_or(Permission()));
    return {};
  }
  if (context.ended()) return fail(context.cause());
  const auto& error = answer.error();
  if (error.is(errors::notFound) || error.is(errors::pageMissing)) {
    remember(bridge, account, {.unchecked = true});
    return {};
  }
  if (error.is(errors::signInExpired)) {
    return fail(errors::signInExpired, "session expired - sign in again in the web app");
  }
  if (error.is(errors::denied)) {
    orLog("forget AI runtime authorization", files::remove(fileOf(bridge)));
    return fail(notAuthorized, "this desktop is not authorized to run AI work");
  }
  bool isAway = error.is(errors::unavailable) || error.is(errors::timedOut);
  if (!isAway) return fail(authorizationFailed, "ask the service whether AI work may run: {}", error.text());
  if (authorizedOfflineUntil(bridge, account, permissionPosture)) return {};
  return fail(serviceUnreachable, "the cloud cannot be reached and no valid offline grant is stored");
}

std::optional<Time> authorizedOfflineUntil(Bridge& bridge, const Account& account, std::string_view permissionPosture) {
  auto said = remembered(bridge, account);
  if (!said) return {};
  if (said->unchecked) return Time();
  return grants(*said, bridge, account, permissionPosture) ? std::optional(said->grant->expiresAt) : std::nullopt;
}

}  // namespace pelora::runtime

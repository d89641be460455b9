/*
 * Decides whether an account may run AI turns by asking the service, and falls back on the answer
 * kept from an earlier call when the service is unavailable or too slow. authorizeExecution needs
 * a signed-in account, sends the device's install ID and turns the outcome into a result. What it
 * learns goes through remember into one JSON file in the data folder, keyed by account name.
 * authorizedOfflineUntil reads that file afresh, first to choose how long to wait and again to
 * decide once the wait has failed.
 */
#include "runtime/execution_authorization.h"

#include "base/crypto.h"
#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/database_file.h"
#include "runtime/protocol/permission_posture.h"

namespace pelora::runtime {

namespace {

// What the service said last about an account.
struct Permission {
  bool unchecked = false;  // this service asks no more than that somebody is signed in
  std::optional<OfflineRuntimeGrant> grant;
  std::string signingPublicKey;

  void members(auto&& json) {
    json("Unchecked", unchecked, json::OmitEmpty);
    json("Grant", grant, json::OmitEmpty);
    json("SigningPublicKey", signingPublicKey, json::OmitEmpty);
  }
};

// Whether it has a grant that covers the account while the service can't be reached.
bool grants(const Permission& said, Bridge& bridge, const Account& account, std::string_view permissionPosture) {
  if (!said.grant || !verifyOfflineRuntimeGrant(*said.grant, said.signingPublicKey)) return false;
  const auto& grant = *said.grant;
  // The grant has to match the account and this device, and it ends exactly at expiresAt: one that
  // expires at 12:00:00 no longer counts at 12:00:00. Without allowOutward it fails for the
  // outward posture only.
  return grant.version == 1 && grant.tenantID == account.tenantID && grant.ownerUserID == account.userID &&
         grant.installID == bridge.device().installID() && Time::now() < grant.expiresAt &&
         (grant.allowOutward || permissionPosture != nameOf(PermissionPosture::outward));
}

fs::path fileOf(Bridge& bridge) { return bridge.config()->dataFolder() / "ai-runtime-offline-grant.json"; }

using Permissions = std::map<std::string, Permission>;  // by the names of their accounts

Permissions remembered(Bridge& bridge) {
  // A file that is missing or can't be decoded yields an empty map, which allows nobody anything
  // offline.
  return json::decode<Permissions>(files::read(fileOf(bridge)).value_or("{}")).value_or(Permissions());
}

// Without the file a turn only has to wait for the service.
void remember(Bridge& bridge, const Account& account, Permission said) {
  // Each write replaces the file with the entries of all accounts, so two threads that read and
  // wrote at once could lose one of them.
  static std::mutex oneAtATime;
  std::lock_guard lock(oneAtATime);
  auto all = remembered(bridge);
  all[nameOf(account)] = std::move(said);
  auto text = json::encode(all);
  auto file = fileOf(bridge);
  if (files::read(file).value_or("") == text || database_file::isGone(file.parent_path() / "cache.db")) return;
  orLog("keep AI runtime authorization", files::replace(file, text));
}

// A valid grant outlives an answer without one.
void rememberGrant(Bridge& bridge, const Account& account, Permission said) {
  said.unchecked = false;
  // The empty posture leaves allowOutward out of the check, so a grant that covers only the other
  // postures is kept too.
  if (grants(said, bridge, account, {}) || !grants(remembered(bridge)[nameOf(account)], bridge, account, {})) {
    remember(bridge, account, std::move(said));
  }
}

}  // namespace

Result<> authorizeExecution(const Context& context, Bridge& bridge, const Account& account,
                            std::string_view permissionPosture, Duration patience, Duration patienceWhenAllowed) {
  auto session = signedIn(bridge, account);
  if (!session) return needsSignIn();
  if (authorizedOfflineUntil(bridge, account, permissionPosture)) patience = patienceWhenAllowed;
  auto answer = remoteHostRequest(context.within(patience), *session, "POST", product::cloud::runtimeAuthorization,
                                  json::encode(json::object("InstallID", bridge.device().installID())));
  if (answer) {
    rememberGrant(bridge, account, json::decode<Permission>(*answer).value_or(Permission()));
    return {};
  }
  // Comes before the error is interpreted, as a caller that gave up could otherwise look like a
  // service that is away.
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
    // The empty entry replaces a stored grant, so a refusal still holds when the service is away
    // later.
    remember(bridge, account, {});
    return fail(notAuthorized, "this desktop is not authorized to run AI work");
  }
  bool isAway = error.is(errors::unavailable) || error.is(errors::timedOut);
  if (!isAway) return fail(authorizationFailed, "ask the service whether AI work may run: {}", error.text());
  if (authorizedOfflineUntil(bridge, account, permissionPosture)) return {};
  return fail(serviceUnreachable, "the cloud cannot be reached and no valid offline grant is stored");
}

std::optional<Time> authorizedOfflineUntil(Bridge& bridge, const Account& account, std::string_view permissionPosture) {
  auto said = remembered(bridge)[nameOf(account)];
  if (said.unchecked) return Time();
  return grants(said, bridge, account, permissionPosture) ? std::optional(said.grant->expiresAt) : std::nullopt;
}

std::string offlineRuntimeGrantPayload(const OfflineRuntimeGrant& grant) {
  // Tenant 7, user 9, install "a", seconds 100 and 200 and no outward turns give
  // "pelora-ai-runtime-offline-grant:v1:7:9:a:100:200:false".
  return fmt::format("pelora-ai-runtime-offline-grant:v1:{}:{}:{}:{}:{}:{}", grant.tenantID, grant.ownerUserID,
                     grant.installID, grant.issuedAt.seconds(), grant.expiresAt.seconds(), grant.allowOutward);
}

bool verifyOfflineRuntimeGrant(const OfflineRuntimeGrant& grant, std::string_view publicKey) {
  return isSignedBase64(offlineRuntimeGrantPayload(grant), grant.signature, publicKey);
}

}  // namespace pelora::runtime

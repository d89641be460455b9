#pragma once

#include <optional>

#include "bridge/bridge.h"
#include "bridge/cloud.h"

namespace pelora::runtime {

inline constexpr ErrorKind notAuthorized{"not authorized"};
inline constexpr ErrorKind serviceUnreachable{"service unreachable"};
inline constexpr ErrorKind authorizationFailed{"authorization failed"};  // the service gave no usable answer

inline Failure needsSignIn() { return fail(errors::signInExpired, "sign in to Pelora before starting an AI session"); }

// Whether the account may run AI turns on this machine. The service decides; while it can't be reached, its last answer
// counts. Fails with errors::signInExpired or one of the kinds above. The text is for the user. `patience` is for the
// service; `patienceWhenAllowed` where its last answer allows the turn.
Result<> authorizeExecution(const Context& context, Bridge& bridge, const Account& account,
                            std::string_view permissionPosture, Duration patience = 5s,
                            Duration patienceWhenAllowed = 1s);

// Until when the account may run turns while the service can't be reached. None: not at all; an unset time: without an
// end.
std::optional<Time> authorizedOfflineUntil(Bridge& bridge, const Account& account, std::string_view permissionPosture);

// The service's signed permission to run AI turns on one machine while it can't be asked.
struct OfflineRuntimeGrant {
  int version = 0;
  std::uint64_t tenantID = 0, ownerUserID = 0;
  std::string installID;
  Time issuedAt, expiresAt;
  bool allowOutward = false;  // also those that may act on the outside world unasked
  std::string signature;      // Ed25519, in Base64

  void members(auto&& json) {
    json("Version", version);
    json("TenantID", tenantID);
    json("OwnerUserID", ownerUserID);
    json("InstallID", installID);
    json("IssuedAt", issuedAt);
    json("ExpiresAt", expiresAt);
    json("AllowOutward", allowOutward);
    json("Signature", signature);
  }
};

// What the service signs.
std::string offlineRuntimeGrantPayload(const OfflineRuntimeGrant& grant);

// Whether the signature is that of the key, which is in Base64. For whom the grant is, and for how long, is left to
// the caller.
bool verifyOfflineRuntimeGrant(const OfflineRuntimeGrant& grant, std::string_view publicKey);

}  // namespace pelora::runtime

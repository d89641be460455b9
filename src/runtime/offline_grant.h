#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/times.h"

namespace pelora::runtime {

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

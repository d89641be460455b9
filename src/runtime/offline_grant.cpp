/*
 * Builds the text that an offline grant's signature covers, and checks the signature against it.
 */
#include "runtime/offline_grant.h"

#include "base/crypto.h"

namespace pelora::runtime {

std::string offlineRuntimeGrantPayload(const OfflineRuntimeGrant& grant) {
  // Order, separators and prefix are all signed; changing any of them invalidates grants already
  // issued.
  return fmt::format("pelora-ai-runtime-offline-grant:v1:{}:{}:{}:{}:{}:{}", grant.tenantID, grant.ownerUserID,
                     grant.installID, grant.issuedAt.seconds(), grant.expiresAt.seconds(), grant.allowOutward);
}

bool verifyOfflineRuntimeGrant(const OfflineRuntimeGrant& grant, std::string_view publicKey) {
  return isSignedBase64(offlineRuntimeGrantPayload(grant), grant.signature, publicKey);
}

}  // namespace pelora::runtime

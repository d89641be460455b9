/*
 * Builds the texts that are signed between this machine and the service, and checks the signature
 * on a command. Each text begins with a prefix of its own, so that a signature for one kind
 * doesn't fit another, and joins its fields with colons in a fixed order. referenceOf() keeps the
 * digest of a whole command, which acknowledgements and events then carry in place of its fields.
 */
#include "remote/host/relay_records.h"

#include "base/crypto.h"
#include "base/secrets.h"

namespace pelora::remote {

namespace {

std::string hexDigest(std::string_view bytes) { return toHex(sha256(bytes)); }

// The same text stands in the body of the request, from which the service works it out again.
template <class Record>
std::string digestOf(const std::optional<Record>& record) {
  // An absent record gives an empty field but keeps its colon: an acknowledgement with neither
  // snapshot nor result ends in two colons after the time.
  return record ? hexDigest(json::encode(*record)) : "";
}

}  // namespace

CommandReference referenceOf(const Account& account, const CommandEnvelope& command) {
  return {.account = account,
          .hostID = command.remoteHostID,
          .commandID = command.commandID,
          .sessionID = command.sessionID,
          .envelopeID = command.envelopeID,
          .digest = hexDigest(commandPayload(command)),
          .expiresAt = command.expiresAt};
}

// Both sides must form the same text, so another order, separator or time unit here makes the
// signatures fail.
std::string commandPayload(const CommandEnvelope& command) {
  return fmt::format("pelora-remote-command:v{}:{}:{}:{}:{}:{}:{}:{}:{}:{}:{}:{}", command.version, command.commandID,
                     command.envelopeID, command.tenantID, command.ownerUserID, command.remoteHostID, command.sessionID,
                     command.sequence, command.action, command.expiresAt.nanoseconds(), command.idempotencyKey,
                     commandPayloadDigest(command.payload.text));
}

// Works on the raw text. An empty payload gives an empty field, not the digest of an empty text.
std::string commandPayloadDigest(std::string_view payload) { return payload.empty() ? "" : hexDigest(payload); }

bool verifyCommand(const CommandEnvelope& command, std::string_view publicKey) {
  return isSignedBase64(commandPayload(command), command.signature, publicKey);
}

std::string claimPayload(const Account& account, std::uint64_t hostID, std::string_view claimID, Time occurredAt) {
  return fmt::format("pelora-remote-command-claim:v1:{}:{}:{}:{}:{}", account.tenantID, account.userID, hostID, claimID,
                     occurredAt.nanoseconds());
}

std::string ackPayloadResult(const CommandReference& command, std::string_view eventID, std::string_view state,
                             Time occurredAt, const std::optional<CapabilitySnapshot>& snapshot,
                             const std::optional<CommandResult>& result) {
  return fmt::format("pelora-remote-command-ack:v1:{}:{}:{}:{}:{}:{}", command.digest, eventID, state,
                     occurredAt.nanoseconds(), digestOf(snapshot), digestOf(result));
}

std::string eventPayload(const CommandReference& command, const CommandEvent& event) {
  // The content is hashed even when empty, unlike a command's payload, and its own colons and line
  // breaks stay out of the signed text.
  return fmt::format("pelora-remote-command-event:v1:{}:{}:{}:{}:{}:{}:{}", command.digest, event.eventID, event.kind,
                     event.state, event.occurredAt.nanoseconds(), hexDigest(event.content), digestOf(event.result));
}

std::string activationPayload(std::uint64_t tenantID, std::uint64_t hostID, std::string_view installID,
                              Time phoneConfirmedAt) {
  return fmt::format("pelora-remote-host-activate:v1:{}:{}:{}:{}", tenantID, hostID, installID,
                     phoneConfirmedAt.nanoseconds());
}

}  // namespace pelora::remote

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/providers/codex_catalogue.h"
#include "base/json.h"
#include "base/times.h"
#include "bridge/account.h"

// What this machine and the service tell each other when somebody uses it from elsewhere, and the texts that both sign
// for it. What has been received is never written again to be signed: another blank in it would be another text.
namespace pelora::remote {

// What the service wants done here.
struct CommandEnvelope {
  int version = 0;
  std::uint64_t commandID = 0;
  std::string envelopeID;
  std::uint64_t tenantID = 0, ownerUserID = 0, remoteHostID = 0;
  std::uint64_t sessionID = 0;  // the conversation or project run that it is about
  std::uint64_t sequence = 0;   // grows with each command to this host
  std::string action;
  Time expiresAt;
  std::string idempotencyKey;
  json::Raw payload;      // as it was received
  std::string signature;  // Ed25519 of commandPayload(), in Base64, as all signatures here

  void members(auto&& json) {
    json("Version", version);
    json("CommandID", commandID);
    json("EnvelopeID", envelopeID);
    json("TenantID", tenantID);
    json("OwnerUserID", ownerUserID);
    json("RemoteHostID", remoteHostID);
    json("SessionID", sessionID);
    json("Sequence", sequence);
    json("Action", action);
    json("ExpiresAt", expiresAt);
    json("IdempotencyKey", idempotencyKey);
    json("Payload", payload, json::OmitEmpty);
    json("Signature", signature);
  }
};

// How it went.
struct CommandResult {
  std::string bridgeRunID = {}, branch = {};
  std::string state = {};    // "running", "ready_to_review", "failed_recoverable", "completed", "failed", "cancelled"
  std::string summary = {};  // a sentence for people
  std::int64_t changedFileCount = 0;

  void members(auto&& json) {
    json("BridgeRunID", bridgeRunID, json::OmitEmpty);
    json("Branch", branch, json::OmitEmpty);
    json("State", state, json::OmitEmpty);
    json("Summary", summary, json::OmitEmpty);
    json("ChangedFileCount", changedFileCount, json::OmitEmpty);
  }
};

// What has happened since.
struct CommandEvent {
  std::string eventID;  // of newRemoteHostRelayID(); the service takes the same one once
  std::string kind;     // "output", "state", "checkpoint", "status", "assistant-content", "error", "generated-artifact"
  std::string content = {};  // valid UTF-8
  std::string state = {};
  Time occurredAt;
  std::optional<CommandResult> result = {};
  std::string signature = {};

  void members(auto&& json) {
    json("EventID", eventID);
    json("Kind", kind);
    json("Content", content, json::OmitEmpty);
    json("State", state);
    json("OccurredAt", occurredAt);
    json("Result", result, json::OmitEmpty);
    json("Signature", signature);
  }
};

struct CapabilityLabel {
  std::string id, label;

  void members(auto&& json) {
    json("ID", id);
    json("Label", label);
  }
};

struct LocalAdapterCapability {
  std::string id, label, kind;

  void members(auto&& json) {
    json("ID", id);
    json("Label", label);
    json("Kind", kind);
  }
};

// What this machine can do for its user who is elsewhere.
struct CapabilitySnapshot {
  int protocolVersion = 1;
  std::string hostVersion, appVersion, bridgeVersion, os, readiness;
  std::vector<std::string> executionMethods;
  std::vector<CapabilityLabel> models;
  std::vector<agents::AssistantModelCapability> assistantModels;
  std::map<std::string, runtime::ModelCatalogueStatus> assistantCatalogues;  // by agent
  std::vector<CapabilityLabel> harnesses;
  std::vector<LocalAdapterCapability> localAdapters;

  void members(auto&& json) {
    json("ProtocolVersion", protocolVersion);
    json("HostVersion", hostVersion, json::OmitEmpty);
    json("AppVersion", appVersion, json::OmitEmpty);
    json("BridgeVersion", bridgeVersion, json::OmitEmpty);
    json("OS", os);
    json("Readiness", readiness);
    json("ExecutionMethods", executionMethods);
    json("Models", models, json::OmitEmpty);
    json("AssistantModels", assistantModels, json::OmitEmpty);
    json("AssistantCatalogues", assistantCatalogues, json::OmitEmpty);
    json("Harnesses", harnesses, json::OmitEmpty);
    json("LocalAdapters", localAdapters, json::OmitEmpty);
  }
};

// A machine of the user's, as the service lists it.
struct RemoteHostCloudRecord {
  std::uint64_t id = 0;
  std::string installID;
  std::string state;      // "pending", then "paired"
  Time phoneConfirmedAt;  // unset before

  void members(auto&& json) {
    json("ID", id);
    json("InstallID", installID);
    json("State", state);
    json("PhoneConfirmedAt", phoneConfirmedAt);
  }
};

// What the payloads of the actions say.

struct StopPayload {
  std::string operation;  // "project" or "assistant"
  void members(auto&& json) { json("Operation", operation); }
};

struct MessagePayload {
  std::string content;
  void members(auto&& json) { json("Content", content); }
};

struct ProjectCodeAgentRunPayload {
  std::uint64_t projectID = 0;
  std::string prompt, harness, model;

  void members(auto&& json) {
    json("ProjectID", projectID);
    json("Prompt", prompt);
    json("Harness", harness);
    json("Model", model, json::OmitEmpty);
  }
};

struct AssistantCompletePayload {
  std::string serviceTier;
  std::map<std::string, std::string> controls;
  std::string system, user, feature, harness, model, reasoningEffort, responseFormat;
  std::uint64_t siteID = 0, designSystemID = 0;

  void members(auto&& json) {
    json("ServiceTier", serviceTier, json::OmitEmpty);
    json("Controls", controls, json::OmitEmpty);
    json("System", system, json::OmitEmpty);
    json("User", user);
    json("Feature", feature);
    json("Harness", harness);
    json("Model", model, json::OmitEmpty);
    json("ReasoningEffort", reasoningEffort, json::OmitEmpty);
    json("ResponseFormat", responseFormat, json::OmitEmpty);
    json("SiteID", siteID, json::OmitEmpty);
    json("DesignSystemID", designSystemID, json::OmitEmpty);
  }
};

// All that is needed of a command to report on it, also when the program has been started anew since.
struct CommandReference {
  Account account;  // under which it came: nobody else reports on it
  std::uint64_t hostID = 0, commandID = 0, sessionID = 0;
  std::string envelopeID;
  std::string digest;  // SHA-256 of commandPayload(), in hexadecimal digits
  Time expiresAt;
};
CommandReference referenceOf(const Account& account, const CommandEnvelope& command);

// What the service signs: a command.
std::string commandPayload(const CommandEnvelope& command);
std::string commandPayloadDigest(std::string_view payload);

// Whether the signature is that of the key, which is in Base64. For whom the command is, and for how long, is left to
// the caller.
bool verifyCommand(const CommandEnvelope& command, std::string_view publicKey);

// What this machine signs: that it asks for commands, has taken one, reports on one, and lets itself be paired.
std::string claimPayload(const Account& account, std::uint64_t hostID, std::string_view claimID, Time occurredAt);
std::string ackPayloadResult(const CommandReference& command, std::string_view eventID, std::string_view state,
                             Time occurredAt, const std::optional<CapabilitySnapshot>& snapshot,
                             const std::optional<CommandResult>& result);
std::string eventPayload(const CommandReference& command, const CommandEvent& event);
std::string activationPayload(std::uint64_t tenantID, std::uint64_t hostID, std::string_view installID,
                              Time phoneConfirmedAt);

}  // namespace pelora::remote

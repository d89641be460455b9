#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::runtime {

struct LifecycleCloudExecution;

struct AttachmentRef {
  std::string id;    // of a file of the service, perhaps behind "file:", "file-" or "asset:"
  std::string kind;  // "image" or "pdf"
  std::string name, contentType;
  std::int64_t sizeBytes = 0;

  void members(auto&& json) {
    json("id", id);
    json("kind", kind);
    json("name", name);
    json("contentType", contentType);
    json("sizeBytes", sizeBytes);
  }
};

struct ArtifactGenerationRequest {
  std::uint64_t conversationID = 0, siteID = 0;

  void members(auto&& json) {
    json("conversationId", conversationID);
    json("siteId", siteID);
  }
};

// What the answer shall look like: "text", or "json" that may have to fit a schema.
struct ResponseContract {
  std::string format;  // empty means "text"
  json::Raw jsonSchema;

  void members(auto&& json) {
    json("format", format, json::OmitEmpty);
    json("jsonSchema", jsonSchema, json::OmitEmpty);
  }
};

// One AI turn, as an adapter gets it.
struct ExecutionRequest {
  int schemaVersion = 1;
  std::string requestID;
  std::uint64_t tenantID = 0, userID = 0;
  std::string logicalConversationID;  // the session's own name for it, not the session's id
  std::string segmentID;              // by which adapters know their sessions: one turn at a time
  std::string providerInstanceID, runnerID;
  std::string workingDirectory;
  std::string profile;  // "chat", "site", "coding", "design", "document", "automation", "structured"
  std::string operation = "respond";
  std::string modelID, reasoningEffort;
  std::string serviceTier;  // empty or "fast"
  std::map<std::string, std::string> controls;
  std::string permissionPosture;  // the name of a PermissionPosture
  std::string resourceType, resourceRef;
  std::string instructions, input;
  std::string wikiContext;  // what the wiki has on the input, for a model that can't look it up
  std::vector<AttachmentRef> attachments;
  std::optional<ArtifactGenerationRequest> artifactRequest;
  std::string toolProfileID;
  ResponseContract response;
  std::string resumeCursor;     // the agent's own name for the session that goes on
  std::string workspaceAccess;  // "read-only"; or "workspace-write", like an empty one

  // For a role that the service carries out; only the hosted models look at it.
  std::shared_ptr<LifecycleCloudExecution> cloudExecution;

  // The service at which tenant and user are known: its tools serve nobody else. Only for turns of this same process,
  // as are all that follow.
  std::string service = {};

  std::string worktree = {};                 // all of it may be changed, also around the working directory
  std::string runID = {};                    // in whose name the agent's tools ask the user
  std::vector<std::string> askedTools = {};  // of ours, for which the user is asked unless the turn may do anything
  std::map<std::string, std::string> toolVariables = {};  // for the process that serves them

  bool ephemeral = false;  // nobody will go on with it: codex keeps it out of the user's own history

  std::size_t earlierConversation = 0;  // bytes at the start of the input that repeat earlier turns
  std::string knownInstructions = {};   // which hold, too, but needn't stand in the conversation

  void members(auto&& json) {
    json("schemaVersion", schemaVersion);
    json("requestId", requestID);
    json("tenantId", tenantID);
    json("userId", userID);
    json("logicalConversationId", logicalConversationID);
    json("segmentId", segmentID);
    json("providerInstanceId", providerInstanceID);
    json("runnerId", runnerID);
    json("workingDirectory", workingDirectory, json::OmitEmpty);
    json("profile", profile);
    json("operation", operation);
    json("modelId", modelID, json::OmitEmpty);
    json("reasoningEffort", reasoningEffort, json::OmitEmpty);
    json("serviceTier", serviceTier, json::OmitEmpty);
    json("controls", controls, json::OmitEmpty);
    json("permissionPosture", permissionPosture);
    json("resourceType", resourceType, json::OmitEmpty);
    json("resourceRef", resourceRef, json::OmitEmpty);
    json("instructions", instructions, json::OmitEmpty);
    json("input", input, json::OmitEmpty);
    json("wikiContext", wikiContext, json::OmitEmpty);
    json("attachments", attachments, json::OmitEmpty);
    json("artifactRequest", artifactRequest, json::OmitEmpty);
    json("toolProfileId", toolProfileID, json::OmitEmpty);
    json("response", response);
    json("resumeCursor", resumeCursor, json::OmitEmpty);
    json("workspaceAccess", workspaceAccess, json::OmitEmpty);
  }

  // Whether the answer is for a program: it must hold nothing else, and nobody is there for questions.
  bool isStructured() const { return profile == "structured"; }
};

// The conversation in which builder tools report the agent's changes: that of the artifact request, else the number at
// the end of the logical conversation ("site:12:34" is 34), else the whole of that.
std::string managedBuilderConversationID(const ExecutionRequest& request);

// Whether a provider that can do this can carry out the request. The texts are for users.
Result<> validateRequest(const ExecutionRequest& request, const RuntimeCapabilities& capabilities);
Result<> validateResponse(const ResponseContract& response);

// The request with its controls turned into reasoning effort and service tier. Fails for what the chosen model,
// one of the instance's, doesn't offer.
Result<ExecutionRequest> resolveModelControls(ExecutionRequest request, const ProviderInstance& instance);

}  // namespace pelora::runtime

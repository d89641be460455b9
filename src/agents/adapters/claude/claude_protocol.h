#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agents/adapters/turn_needs.h"
#include "base/json.h"
#include "base/process.h"
#include "runtime/protocol/execution_request.h"
#include "runtime/protocol/provider_instance.h"
#include "runtime/protocol/runtime_event.h"

// What the bridge and the helper that drives `claude` (in `helper`) say to each other.
namespace pelora::agents {

// A tool server that claude starts for a turn.
struct ClaudeToolServer {
  std::string type = "stdio", command;
  std::vector<std::string> arguments;
  int timeout = longestToolCall * 1000;  // ms; else claude gives up a call after half an hour without a word

  void members(auto&& json) {
    json("type", type);
    json("command", command);
    json("args", arguments, json::OmitEmpty);
    json("timeout", timeout);
  }
};

struct ClaudeAttachment {
  std::string kind;  // "image" or "pdf"
  std::string mediaType;
  std::string data;  // in Base64

  void members(auto&& json) {
    json("kind", kind);
    json("mediaType", mediaType);
    json("data", data);
  }
};

struct ClaudeTurnRequest {
  std::string segmentID;
  std::string sessionID;  // of the conversation that goes on
  std::string workingDirectory, model, reasoningEffort, permissionPosture, workspaceAccess, instructions, input;
  std::optional<std::vector<ClaudeAttachment>> attachments;
  runtime::ResponseContract response;
  std::map<std::string, ClaudeToolServer> toolServers;
  std::vector<std::string> askedTools;  // of these servers: the user is asked before they run
  std::string profile;                  // "structured" when nobody is there for questions

  std::string op, id, settings;  // these and the variables are ClaudeHelper's
  Variables variables;

  void members(auto&& json) {
    json("op", op);
    json("id", id);
    json("segmentId", segmentID);
    json("nativeSessionRef", sessionID);
    json("settings", settings);
    json("variables", variables);
    json("cwd", workingDirectory);
    json("model", model);
    json("reasoningEffort", reasoningEffort);
    json("permissionPosture", permissionPosture);
    json("workspaceAccess", workspaceAccess, json::OmitEmpty);
    json("instructions", instructions);
    json("input", input);
    json("attachments", attachments);
    json("response", response);
    json("mcpServers", toolServers, json::OmitEmpty);
    json("profile", profile, json::OmitEmpty);
  }
};

struct ClaudeHelperInfo {
  std::string version, protocolVersion, health;
  std::vector<runtime::ModelDescriptor> models;

  void members(auto&& json) {
    json("version", version);
    json("protocolVersion", protocolVersion);
    json("health", health);
    json("models", models);
  }
};

struct ClaudeTool {
  std::string id, name, status;
  std::string command;  // of a shell, when it starts

  void members(auto&& json) {
    json("id", id);
    json("name", name);
    json("status", status);
    json("command", command);
  }
};

struct ClaudePermission {
  std::string requestID, action, reason, command, workingDirectory;  // the action is the tool, as claude calls it
  json::Raw arguments;                                               // of the tool

  void members(auto&& json) {
    json("requestId", requestID);
    json("action", action);
    json("reason", reason);
    json("command", command);
    json("workingDirectory", workingDirectory);
    json("arguments", arguments);
  }
};

struct ClaudeQuestion {
  std::string requestID, prompt;
  std::vector<std::string> options;

  void members(auto&& json) {
    json("requestId", requestID);
    json("prompt", prompt);
    json("options", options);
  }
};

struct ClaudeUsage {
  std::int64_t inputTokens = 0, outputTokens = 0, cachedTokens = 0, costMicros = 0;
  std::optional<runtime::CacheSplit> cacheSplit;
  std::int64_t contextInputTokens = 0, contextCachedTokens = 0, contextMaxTokens = 0;  // 0: unknown

  void members(auto&& json) {
    json("inputTokens", inputTokens);
    json("outputTokens", outputTokens);
    json("cachedTokens", cachedTokens);
    json("costMicros", costMicros);
    json("cacheSplit", cacheSplit);
    json("contextInputTokens", contextInputTokens);
    json("contextCachedTokens", contextCachedTokens);
    json("contextMaxTokens", contextMaxTokens);
  }
};

// What happens in a turn. Each type has members of its own.
struct ClaudeEvent {
  std::string type, text, summary, status, code;
  std::optional<ClaudeTool> tool;
  std::optional<ClaudePermission> permission;
  std::optional<ClaudeQuestion> question;
  std::optional<ClaudeUsage> usage;
  json::Raw structured;   // the answer, where it had to be JSON
  std::string sessionID;  // whose event it is: claude's own name for the conversation

  bool isLast() const;  // the turn is over, and nothing of it is left

  void members(auto&& json) {
    json("type", type);
    json("text", text);
    json("summary", summary);
    json("status", status);
    json("code", code);
    json("tool", tool);
    json("permission", permission);
    json("question", question);
    json("usage", usage);
    json("structured", structured);
  }
};

}  // namespace pelora::agents

#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

// Where the work of a request shall run, as the service says it.
namespace pelora::agents {

// The program word of an adapter ("codex-cli" is `codex`); empty for an unknown one.
std::string_view adapterCLI(std::string_view adapterID);

// A backend that wants a key of the user's, instead of a sign-in that the program may have by itself.
struct KeyedBackend {
  std::string_view id, apiBase, keyFormat;
};

// Null for any other.
const KeyedBackend* keyedBackend(std::string_view id);

inline constexpr std::string_view openRouterAPIBase = "https://openrouter.ai/api/v1";
inline constexpr std::string_view openRouterUnversioned = "https://openrouter.ai/api";

// A credential that only this device can open.
struct SealedCredentialEnvelope {
  int schemaVersion = 0;
  std::string adapterID, format, sealedPayload;

  bool operator==(const SealedCredentialEnvelope&) const = default;
  void members(auto&& json) {
    json("SchemaVersion", schemaVersion);
    json("AdapterID", adapterID);
    json("Format", format);
    json("SealedPayload", sealedPayload);
  }
};

struct ExecutionTarget {
  std::string serviceTier;
  std::map<std::string, std::string> controls;
  std::string adapterID, backendID, endpoint, modelID, reasoningEffort;
  std::optional<SealedCredentialEnvelope> credential;

  void members(auto&& json) {
    json("ServiceTier", serviceTier);
    json("Controls", controls);
    json("AdapterID", adapterID);
    json("BackendID", backendID);
    json("Endpoint", endpoint);
    json("ModelID", modelID);
    json("ReasoningEffort", reasoningEffort);
    json("Credential", credential);
  }
};

// The address of the target's service; empty when its program knows it.
std::string_view executionEndpoint(const ExecutionTarget& target);

struct BuildExecution {
  int protocolVersion = 0;
  ExecutionTarget agent, planner;  // no planner: its adapter is blank

  void members(auto&& json) {
    json("ProtocolVersion", protocolVersion);
    json("Agent", agent);
    json("Planner", planner);
  }
};

Result<> validateExecution(const BuildExecution& execution);

}  // namespace pelora::agents

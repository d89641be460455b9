#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

// Where the work of a request shall run, as the service says it.
namespace pelora::agents {

struct AgentFacts;

// The program word of an adapter ("codex-cli" is `codex`); empty for an unknown one.
std::string_view adapterCLI(std::string_view adapterID);

// In what form the agent takes a credential at that backend; empty for none.
std::string credentialFormat(const AgentFacts* agent, std::string_view backend);

// The public addresses of the two backends that an agent reaches with a credential of the user's.
inline constexpr std::string_view openRouterAPIBase = "https://openrouter.ai/api/v1";
inline constexpr std::string_view openCodeGoAPIBase = "https://opencode.ai/zen/go/v1";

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

// Whether the target's service wants a key of the user's, instead of a sign-in that the program may have by itself.
bool needsCredential(const ExecutionTarget& target);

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

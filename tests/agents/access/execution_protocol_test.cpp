#include "agents/access/execution_protocol.h"

#include <gtest/gtest.h>

namespace pelora::agents {
namespace {

// Merges `change` into a selection that is right: opencode with the user's own key.
std::string verdictOn(const char* change) {
  auto selection = json::Value::parse(R"({"ProtocolVersion": 2, "Agent": {
      "AdapterID": "opencode", "BackendID": "openrouter", "ModelID": "m", "Credential":
          {"SchemaVersion": 1, "AdapterID": "opencode", "Format": "openrouter.api-key.v1", "SealedPayload": "s"}}})");
  selection.merge_patch(json::Value::parse(change));
  auto execution = json::decode<BuildExecution>(selection.dump());
  if (!execution) return execution.error().text();
  auto valid = validateExecution(*execution);
  return valid ? "" : valid.error().text();
}

TEST(ExecutionProtocol, AcceptsOnlyWhatAnAdapterCanDo) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", ""},
      {R"({"ProtocolVersion": 1})", "unsupported bridge protocol version"},
      {R"({"Agent": {"AdapterID": "other"}})", "agent execution target: adapter is not supported"},
      {R"({"Agent": {"BackendID": ""}})", "agent execution target: backend is not supported"},
      {R"({"Agent": {"BackendID": " openrouter"}})", "agent execution target: backend is not supported"},
      {R"({"Agent": {"ServiceTier": "fast"}})", "agent execution target: service tier is not supported"},
      {R"({"Agent": {"ReasoningEffort": "high", "Controls": {"reasoningEffort": "high"}}})", ""},
      {R"({"Agent": {"Controls": {"reasoningEffort": "high"}}})",
       "agent execution target: model control is not supported"},
      {R"({"Agent": {"Controls": {"temperature": ""}}})", "agent execution target: model control is not supported"},
      {R"({"Agent": {"Endpoint": "https://openrouter.ai/api/"}})", ""},
      {R"({"Agent": {"Endpoint": "https://openrouter.ai.evil.test/api"}})",
       "agent execution target: endpoint is not supported"},
      {R"({"Agent": {"BackendID": "ambient"}})", "agent execution target: credential is not supported"},
      {R"({"Agent": {"BackendID": "local", "Credential": null}})", ""},
      {R"({"Agent": {"Credential": null}})", "agent execution target requires a credential"},
      {R"({"Agent": {"Credential": {"SealedPayload": " "}}})", "agent execution target: credential is not supported"},
      {R"({"Agent": {"Credential": {"AdapterID": "codex-cli"}}})",
       "agent execution target: credential is not supported"},
      {R"({"Planner": {"AdapterID": "opencode", "BackendID": "openrouter"}})", ""},
      {R"({"Planner": {"AdapterID": "claude-code", "BackendID": "openrouter"}})",
       "planner execution target requires a credential"},
      {R"({"Planner": {"AdapterID": "cursor-agent", "BackendID": "local"}})",
       "planner execution target: backend is not supported"},
      {R"({"Planner": {"AdapterID": "opencode", "BackendID": "openrouter", "Credential": {"SchemaVersion": 1,
           "AdapterID": "opencode", "Format": "openrouter.api-key.v1", "SealedPayload": "s"}}})",
       ""},
      {R"({"Planner": {"AdapterID": "opencode", "BackendID": "openrouter", "Credential": {"SchemaVersion": 1,
           "AdapterID": "opencode", "Format": "openrouter.api-key.v1", "SealedPayload": "another"}}})",
       "independent planner credentials are not supported"},
  };
  for (auto [change, verdict] : cases) EXPECT_EQ(verdictOn(change), verdict) << change;
}

}  // namespace
}  // namespace pelora::agents

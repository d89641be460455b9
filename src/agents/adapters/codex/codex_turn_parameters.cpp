#include "agents/adapters/codex/codex_turn_parameters.h"

#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/posture.h"
#include "base/json_value.h"

namespace pelora::agents {

namespace {

struct Permissions {
  const char *approvalPolicy, *sandbox, *sandboxPolicy;
};

Permissions permissionsFor(const runtime::ExecutionRequest& request) {
  auto posture = postureOf(request);
  if (posture.edits == Permission::no) return {"untrusted", "read-only", "readOnly"};
  if (posture.commands == Permission::yes) return {"never", "danger-full-access", "dangerFullAccess"};
  return {"on-request", "workspace-write", "workspaceWrite"};  // its sandbox holds what it does without asking
}

}  // namespace

Result<> checkCodexPosture(const runtime::ExecutionRequest& request) {
  if (postureOf(request).edits != Permission::ask) return {};
  return fail(
      "Codex Supervised is unavailable because approved actions may not complete reliably; choose Read-only, "
      "Auto-accept edits, Auto, or Full access");
}

CodexThreadParameters codexThreadParameters(const runtime::ExecutionRequest& request,
                                            const std::string& workingDirectory) {
  auto permissions = permissionsFor(request);
  return {.workingDirectory = firstNonBlank({runtime::executionWorkingDirectory(request), workingDirectory}),
          .approvalPolicy = permissions.approvalPolicy,
          .sandbox = permissions.sandbox,
          .model = request.modelID,
          .threadID = {},
          .config = {}};
}

json::Raw withoutProjectSettings(const json::Raw& config, const std::string& folder) {
  auto settings = json::decode<json::Value>(config.text).value_or(json::Value::object());
  settings["projects"] = {{folder, {{"trust_level", "untrusted"}}}};
  return {json::encode(settings)};
}

CodexTurnParameters codexTurnParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                                        const std::vector<std::string>& images) {
  auto permissions = permissionsFor(request);
  auto text = request.input;
  if (!request.instructions.empty()) text = request.instructions + "\n\nUser request:\n" + request.input;
  CodexTurnParameters parameters{.threadID = threadID,
                                 .input = {{.type = "text", .text = text, .path = {}}},
                                 .approvalPolicy = permissions.approvalPolicy,
                                 .sandboxPolicy = {permissions.sandboxPolicy},
                                 .model = request.modelID,
                                 .effort = request.reasoningEffort,
                                 .serviceTier = {},
                                 .outputSchema = {}};
  for (const auto& image : images) parameters.input.push_back({.type = "localImage", .text = {}, .path = image});
  if (request.serviceTier == "fast") parameters.serviceTier = "fast";
  if (request.response.format == "json") parameters.outputSchema = request.response.jsonSchema;
  return parameters;
}

}  // namespace pelora::agents

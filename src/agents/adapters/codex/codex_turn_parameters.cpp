#include "agents/adapters/codex/codex_turn_parameters.h"

#include "agents/access/project_python.h"
#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/codex/codex_settings.h"
#include "runtime/protocol/permission_posture.h"

namespace pelora::agents {

namespace {

struct TurnParameters {
  std::string threadID;
  json::Value input;
  std::string approvalPolicy;
  json::Value sandboxPolicy;
  std::string model, effort;
  std::optional<std::string> serviceTier = {};  // written as null when there is none, or an earlier turn's would stay
  json::Raw outputSchema = {};                  // the model fills its members in their order

  void members(auto&& json) {
    json("threadId", threadID);
    json("input", input);
    json("approvalPolicy", approvalPolicy);
    json("sandboxPolicy", sandboxPolicy);
    json("model", model, json::OmitEmpty);
    json("effort", effort, json::OmitEmpty);
    json("serviceTier", serviceTier);
    json("outputSchema", outputSchema, json::OmitEmpty);
  }
};

struct Permissions {
  const char *approvalPolicy, *sandbox, *sandboxPolicy;
};

PermissionPosture postureOf(const runtime::ExecutionRequest& request) {
  return withName<PermissionPosture>(request.permissionPosture).value_or(PermissionPosture::ask);
}

bool editsUnasked(const runtime::ExecutionRequest& request) { return postureOf(request) != PermissionPosture::ask; }

Permissions permissionsFor(const runtime::ExecutionRequest& request) {
  auto orNever = [&](const char* policy) { return request.isStructured() ? "never" : policy; };
  bool onlyReads = request.workspaceAccess == "read-only" || (request.isStructured() && !editsUnasked(request));
  if (onlyReads) return {orNever("untrusted"), "read-only", "readOnly"};
  if (postureOf(request) == PermissionPosture::outward) return {"never", "danger-full-access", "dangerFullAccess"};
  return {orNever("on-request"), "workspace-write", "workspaceWrite"};  // its sandbox holds what it does without asking
}

json::Value configFor(const runtime::ExecutionRequest& request, const std::string& folder, const TurnTools& tools) {
  auto config = json::Value::object();
  config["allow_login_shell"] = false;  // it begins with a PATH of its own
  for (const auto& project : codexProjectsAt(folder)) config["projects"][project]["trust_level"] = "untrusted";
  // Nor may a repository that codex judges tell it how to do that.
  if (request.isStructured()) {
    config.update({{"project_doc_max_bytes", 0}, {"skills", {{"include_instructions", false}}}});
  }
  if (!tools.command.empty()) config["mcp_servers"] = {{"pelora", codexToolServer(tools)}};
  return config;
}

}  // namespace

Result<> checkCodexPosture(const runtime::ExecutionRequest& request) {
  if (editsUnasked(request) || request.workspaceAccess == "read-only" || request.isStructured()) return {};
  return fail(
      "Codex Supervised is unavailable because approved actions may not complete reliably; choose Read-only, "
      "Auto-accept edits, Auto, or Full access");
}

json::Raw codexThreadParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                                const std::string& workingDirectory, const TurnTools& tools) {
  auto permissions = permissionsFor(request);
  auto folder = firstNonBlank({request.workingDirectory, workingDirectory});
  json::Value parameters{{"cwd", folder},
                         {"approvalPolicy", permissions.approvalPolicy},
                         {"sandbox", permissions.sandbox},
                         {"serviceName", "pelora"},
                         {"approvalsReviewer", "user"},
                         {"config", configFor(request, folder, tools)}};
  if (!request.modelID.empty()) parameters["model"] = request.modelID;
  if (!threadID.empty()) parameters["threadId"] = threadID;
  return {json::encode(parameters)};
}

json::Raw codexTurnParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                              const std::vector<TurnFile>& images) {
  auto permissions = permissionsFor(request);
  auto text = request.input, instructions = request.instructions;
  if (!request.isStructured()) instructions += environmentInstructions(request.workingDirectory);
  if (!instructions.empty()) text = instructions + "\n\nUser request:\n" + request.input;
  auto input = json::Value::array({{{"type", "text"}, {"text", text}}});
  for (const auto& image : images) input.push_back({{"type", "localImage"}, {"path", image.path.native()}});
  TurnParameters parameters{.threadID = threadID,
                            .input = std::move(input),
                            .approvalPolicy = permissions.approvalPolicy,
                            .sandboxPolicy = {{"type", permissions.sandboxPolicy}},
                            .model = request.modelID,
                            .effort = request.reasoningEffort};
  if (permissions.sandboxPolicy == std::string_view("workspaceWrite") && !request.worktree.empty()) {
    parameters.sandboxPolicy["writableRoots"] = json::Value::array({request.worktree});
  }
  if (request.serviceTier == "fast") parameters.serviceTier = "fast";
  if (request.response.format == "json") parameters.outputSchema = request.response.jsonSchema;
  return {json::encode(parameters)};
}

json::Value codexToolServer(const TurnTools& tools) {
  json::Value server{{"command", tools.command.front()},         {"args", tools.arguments()},
                     {"default_tools_approval_mode", "approve"}, {"required", true},
                     {"startup_timeout_sec", slowestToolServer}, {"tool_timeout_sec", longestToolCall}};
  for (const auto& tool : tools.asked) server["tools"][tool]["approval_mode"] = "prompt";
  return server;
}

}  // namespace pelora::agents

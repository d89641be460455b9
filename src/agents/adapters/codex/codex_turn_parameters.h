#pragma once

#include <string>
#include <vector>

#include "agents/adapters/turn_needs.h"
#include "base/json.h"
#include "runtime/protocol/execution_request.h"

// What codex is told about a turn.
namespace pelora::agents {

// For "thread/start" and "thread/resume".
struct CodexThreadParameters {
  std::string workingDirectory, approvalPolicy, sandbox, model;
  std::string threadID;  // the one to go on with
  json::Raw config;      // as in codex's own configuration file

  void members(auto&& json) {
    std::string serviceName = "pelora", reviewer = "user";
    json("cwd", workingDirectory);
    json("approvalPolicy", approvalPolicy);
    json("sandbox", sandbox);
    json("serviceName", serviceName);
    json("approvalsReviewer", reviewer);
    json("model", model, json::OmitEmpty);
    json("config", config);
    json("threadId", threadID, json::OmitEmpty);
  }
};

// For "turn/start".
struct CodexTurnParameters {
  struct Input {
    std::string type, text, path;

    void members(auto&& json) {
      json("type", type);
      if (type == "text") json("text", text);
      json("path", path, json::OmitEmpty);
    }
  };
  struct SandboxPolicy {
    std::string type;

    void members(auto&& json) { json("type", type); }
  };

  std::string threadID;
  std::vector<Input> input;
  std::string approvalPolicy;
  SandboxPolicy sandboxPolicy;
  std::string model, effort;
  std::optional<std::string> serviceTier;  // written as null when there is none, or an earlier turn's would stay
  json::Raw outputSchema;                  // the model fills its members in their order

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

// Fails for a permission posture under which codex doesn't work reliably.
Result<> checkCodexPosture(const runtime::ExecutionRequest& request);

// `workingDirectory` is for requests that name none.
CodexThreadParameters codexThreadParameters(const runtime::ExecutionRequest& request,
                                            const std::string& workingDirectory, const TurnTools& tools);

// `images` are files, as codex sees them.
CodexTurnParameters codexTurnParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                                        const std::vector<std::string>& images);

}  // namespace pelora::agents

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/cli/launcher.h"
#include "base/kept_answer.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::agents {

// A model that the service can choose for an assistant on this machine.
struct AssistantModelCapability {
  std::string id, label, cli;
  std::vector<std::string> reasoningEfforts, speedTiers;
  bool vision = false;  // takes pictures
  std::string defaultReasoningEffort = {};
  std::vector<runtime::ModelControlDescriptor> controls = {};

  void members(auto&& json) {
    json("ID", id);
    json("Label", label);
    json("CLI", cli);
    json("ReasoningEfforts", reasoningEfforts, json::OmitEmpty);
    json("SpeedTiers", speedTiers, json::OmitEmpty);
    json("Vision", vision);
    json("DefaultReasoningEffort", defaultReasoningEffort, json::OmitEmpty);
    json("Controls", controls, json::OmitEmpty);
  }
};

// What `codex debug models` writes, as far as it can be offered; empty when it's nothing of the kind.
std::vector<AssistantModelCapability> parseCodexModels(std::string_view catalogue);

// How long an answer holds, and an attempt that brought none.
struct CodexModelTimes {
  Duration known = 300s, unknown = 30s;
};

// The models that the user's Codex offers, as that tells itself. Any thread may call.
class CodexModels {
 public:
  explicit CodexModels(Launcher& launcher, CodexModelTimes times = {});

  // Only a Codex that is signed in is asked. Takes up to 8 s; after a failure these are the last ones known.
  std::vector<AssistantModelCapability> availableCodexModels(const Context& context, bool isSignedIn);

  void forget() { models_.forget(); }  // when somebody else has signed in

 private:
  const CodexModelTimes times_;
  KeptAnswer<std::vector<AssistantModelCapability>> models_;
};

}  // namespace pelora::agents

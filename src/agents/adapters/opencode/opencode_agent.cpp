#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/coding_agent.h"
#include "agents/adapters/opencode/opencode_plugins.h"
#include "agents/adapters/opencode/opencode_transcript.h"
#include "base/json_at.h"

namespace pelora::agents {

namespace {

class OpencodeOutput : public AgentOutput {
 public:
  std::string_view brokenOff() const override { return brokenOff_; }

  AgentLine read(std::string_view line) override {
    auto type = json::at(line, "type");
    if (type.empty()) return AgentOutput::read(line);
    if (type == "text") return {.text = paragraph(json::at(line, "part", "text"))};
    if (type == "tool_use") return {.progress = toolProgressLabel(json::at<opencode::Part>(line, "part"))};
    if (type == "step_finish") brokenOff_ = whyBrokenOff(json::at(line, "part", "reason"));
    if (type != "error") return {};
    auto why = firstNonBlank({json::at(line, "error", "data", "message"), json::at(line, "error", "name")});
    return {.text = paragraph(why), .isFromProgram = true};
  }

 private:
  std::string_view brokenOff_;  // why its last step has no end
};

class OpencodeAgent : public CodingAgent {
 public:
  CLIInvocation invocation(const CLITurn& turn) const override {
    CLIInvocation call{.arguments = {"--pure", "run", "--format", "json"}, .input = turn.prompt};
    call.addModel(turn);
    call.addOption("--variant", effortToName(turn.reasoningEffort));
    for (const auto& image : turn.images) call.add({"--file", image});
    // Its own settings could allow everything and send the sign-in elsewhere.
    if (turn.access != CLIAccess::everything) call.variables["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
    if (turn.access == CLIAccess::none) call.variables["OPENCODE_PERMISSION"] = R"({"*":"deny"})";
    if (turn.access == CLIAccess::read || turn.access == CLIAccess::ask) {
      call.variables["OPENCODE_PERMISSION"] =
          R"({"*":"deny","read":{"*":"allow","*.env":"deny","*.env.*":"deny"},"glob":"allow","grep":"allow",)"
          R"("list":"allow","external_directory":"allow"})";
    }
    return call;
  }

  Result<std::vector<std::string>> settingsFor(const Context& context, const fs::path& folder) const override {
    TRY(refuseOpencodePlugins(context, folder));
    return std::vector<std::string>();
  }

  std::unique_ptr<AgentOutput> output() const override { return std::make_unique<OpencodeOutput>(); }

  void useService(CLIInvocation& call, const ContainerService& service) const override {
    auto model = service.model;
    model.baseURL = service.baseURL;
    if (model.variables.empty()) model.variables["LOCAL_MODEL_KEY"];
    for (auto& [name, key] : model.variables) call.variables[name] = key = service.credential;
    // OpenCode writes into the repository's own settings when it reads them.
    call.variables["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
    call.variables["OPENCODE_DISABLE_AUTOUPDATE"] = "1";
    call.variables["OPENCODE_CONFIG_CONTENT"] = opencodeRunConfig(model, {.bash = "allow", .webfetch = "allow"});
  }
};

}  // namespace

std::shared_ptr<const CodingAgent> opencodeAgent() { return std::make_shared<OpencodeAgent>(); }

}  // namespace pelora::agents

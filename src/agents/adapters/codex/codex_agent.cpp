#include "agents/access/agent_facts.h"
#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/codex/codex_records.h"
#include "agents/adapters/codex/codex_settings.h"
#include "agents/adapters/codex/codex_turn_parameters.h"
#include "agents/adapters/coding_agent.h"
#include "base/json_at.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

std::string codexProgress(std::string_view type, std::string_view item) {
  if (type == "turn.started") return "Reviewing the request and current context...";
  if (type == "turn.completed") return "Verifying the result...";
  if (type != "item.started") return {};
  auto called = text::lower(json::at(item, "name") + " " + json::at(item, "tool"));
  auto names = [&](std::initializer_list<std::string_view> words) {
    return std::any_of(words.begin(), words.end(), [&](auto word) { return called.find(word) != called.npos; });
  };
  if (names({"snapshot"})) return "Saving a restore point...";
  if (names({"create", "update", "apply"})) return "Applying the requested change...";
  if (names({"get", "list", "search", "read"})) return "Inspecting the relevant Pelora content...";
  if (json::at(item, "type") == "command_execution") return "Using local tools...";
  if (json::at(item, "type") == "mcp_tool_call") return "Using Pelora tools...";
  return {};
}

class CodexOutput : public AgentOutput {
 public:
  std::string_view brokenOff() const override { return noSandbox_ ? std::string_view(*noSandbox_) : ""; }

  AgentLine read(std::string_view line) override {
    auto type = json::at(line, "type"), item = json::at<json::Raw>(line, "item").text;
    if (type.empty()) return AgentOutput::read(line);
    if (type == "thread.started") {
      auto session = json::at(line, "thread_id");
      return {.session = isUUID(session) ? session : ""};
    }
    if (type == "turn.failed") {
      auto error = json::at<CodexFailure>(line, "error");
      return {.text = paragraph(error.message), .isFromProgram = true, .isRefused = isRefusal(error)};
    }
    auto completed = type == "item.completed" ? json::at(item, "type") : "";
    if (completed == "agent_message") {
      answer_ = json::at(item, "text");
      return {.text = paragraph(answer_)};
    }
    if (completed == "command_execution" && !noSandbox_) {
      auto said = json::at(item, "aggregated_output");
      noSandbox_ = said.starts_with("bwrap: ") ? "Codex can't run commands here: " + text::trimmed(said) : "";
    }
    bool isOver = type == "turn.completed";
    return {.answer = isOver ? answer_ : "", .progress = codexProgress(type, item), .isOver = isOver};
  }

 private:
  std::string answer_;                    // so far
  std::optional<std::string> noSandbox_;  // why its first command couldn't start, and so none can
};

class CodexAgent : public CodingAgent {
 public:
  CLIInvocation invocation(const CLITurn& turn) const override {
    CLIInvocation call{.input = turn.prompt};
    // All of them stand before "exec": with one behind it, codex drops these.
    auto set = [&](std::string_view name, const auto& value) {
      call.add({"-c", fmt::format("{}={}", name, json::encode(value))});  // lists are JSON in TOML, too
    };
    if (auto service = turn.namedService(); service.active()) {
      set("model_provider", "openrouter");
      set("model_providers.openrouter.name", "OpenRouter");
      set("model_providers.openrouter.base_url", openRouterAddress(turn.agent, service.baseURL));
      set("model_providers.openrouter.env_key", "OPENROUTER_API_KEY");
      set("model_providers.openrouter.wire_api", "responses");
      call.add({"--model", service.model});
      call.variables["OPENROUTER_API_KEY"] = service.apiKey;
    }
    if (auto effort = effortToName(turn.reasoningEffort); !effort.empty()) set("model_reasoning_effort", effort);
    auto tier = normalizeServiceTier(turn.agent, turn.serviceTier);
    if (!tier.empty()) set("service_tier", tier);
    call.add({"-c", noCodexSnapshots});
    // Users let its sandbox reach the network, for packages. By that a command also reaches what listens on this
    // machine, the bridge among them, and has programs run outside.
    set("sandbox_workspace_write.network_access", false);
    const auto server = turn.hasTools() ? codexToolServer(turn.tools) : json::Value();
    for (const auto& [name, value] : server.items()) set("mcp_servers.pelora." + name, value);

    if (turn.access == CLIAccess::everything) {
      call.add({"--dangerously-bypass-approvals-and-sandbox", "exec"});
    } else {
      bool edits = turn.access == CLIAccess::edit;
      call.add({"-a", "never", "exec", "--sandbox", edits ? "workspace-write" : "read-only"});
      if (edits && !turn.worktree.empty()) call.add({"--add-dir", turn.worktree});
    }
    for (const auto& image : turn.images) call.add({"--image", image});  // takes all up to the next option
    call.addModel(turn);
    call.add({"--skip-git-repo-check", "--json"});

    if (turn.ephemeral) call.add({"--ephemeral"});

    // Options that stand behind "resume" are others: it has no sandbox.
    turn.resume ? call.add({"resume", "--", turn.session, "-"}) : call.add({"--", "-"});
    return call;
  }

  Result<std::vector<std::string>> settingsFor(const Context&, const fs::path& folder) const override {
    auto projects = codexProjectsAt(folder);
    for (auto& project : projects) project = json::encode(project) + R"(={trust_level="untrusted"})";
    // A login shell begins with a PATH of its own.
    return std::vector<std::string>{"-c", fmt::format("projects={{{}}}", text::join(projects, ",")), "-c",
                                    "allow_login_shell=false"};
  }

  std::unique_ptr<AgentOutput> output() const override { return std::make_unique<CodexOutput>(); }

  // The key is empty after a sign-in with an account.
  ContainerService ownService() const override {
    auto signIn = files::read(signInFile()).value_or("");
    return {.name = "openai",
            .baseURL = "https://api.openai.com/v1",
            .credential = text::trimmed(
                firstNonBlank({environmentVariable("CODEX_API_KEY"), environmentVariable("OPENAI_API_KEY"),
                               json::at(signIn, "OPENAI_API_KEY")}))};
  }

  std::optional<Trouble> signInTrouble() const override {
    if (!ownService().credential.empty()) return {};
    return Trouble{.error =
                       "no OpenAI credential found on this machine - sign in to the Codex CLI first, or pick an "
                       "OpenRouter or local model backend",
                   .detail = "no OpenAI credential found on this machine",
                   .advice = "Sign in to the Codex CLI once, or pick an OpenRouter or local model backend."};
  }

  bool hasSignIn() const override {
    if (!text::isBlank(environmentVariable("CODEX_API_KEY"))) return true;  // it takes no notice of OPENAI_API_KEY
    return !files::read(signInFile()).value_or("").empty();
  }

  // Codex takes its service from settings only.
  void useService(CLIInvocation& call, const ContainerService& service) const override {
    constexpr auto settings =
        R"(model_providers.pelora={{name="Pelora",base_url={},env_key="OPENAI_API_KEY",wire_api="responses"}})";
    call.arguments.insert(call.arguments.begin(), {"-c", R"(model_provider="pelora")", "-c",
                                                   fmt::format(settings, text::quote(service.baseURL))});
    call.variables["OPENAI_BASE_URL"] = service.baseURL;
    call.variables["OPENAI_API_KEY"] = service.credential;
  }

 private:
  static fs::path signInFile() { return factsOf("codex").signIn->path(); }
};

}  // namespace

std::shared_ptr<const CodingAgent> codexAgent() { return std::make_shared<CodexAgent>(); }

}  // namespace pelora::agents

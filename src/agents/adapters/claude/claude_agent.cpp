#include "agents/access/agent_facts.h"
#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/claude/claude_protocol.h"
#include "agents/adapters/claude/claude_settings.h"
#include "agents/adapters/coding_agent.h"
#include "base/json_at.h"
#include "base/json_object.h"

namespace pelora::agents {

namespace {

class ClaudeOutput : public AgentOutput {
 public:
  AgentLine read(std::string_view line) override {
    auto type = json::at(line, "type"), subtype = json::at(line, "subtype");
    if (type.empty()) return AgentOutput::read(line);
    bool isOfSubAgent = !json::at(line, "parent_tool_use_id").empty();
    if (isOfSubAgent) return {};
    if (subtype == "init") return {.session = json::at(line, "session_id")};
    if (subtype == "api_retry") {
      return {.progress = fmt::format("The model service refuses or fails, trying again ({} of {})...",
                                      json::at<int>(line, "attempt"), json::at<int>(line, "max_retries"))};
    }
    if (type == "stream_event") {
      if (json::at(line, "event", "type") == "content_block_start") streaming_ = false;
      auto delta = json::at<json::Raw>(line, "event", "delta").text, piece = json::at(delta, "text");
      if (json::at(delta, "type") != "text_delta" || piece.empty()) return {};
      if (std::exchange(streaming_, true)) {
        block_ += piece;
        return {.text = piece};
      }
      block_ = piece;
      return {.text = paragraph(piece)};
    }
    if (type == "assistant") {
      streaming_ = false;
      AgentLine content{.isFromProgram = json::at(line, "message", "model") == "<synthetic>"};  // "Not logged in"
      for (const auto& [part] : json::at<std::vector<json::Raw>>(line, "message", "content")) {
        if (json::at(part, "type") == "text") content.text += restOf(json::at(part, "text"));
      }
      return content;
    }
    if (type == "result") {
      auto result = json::at(line, "result");
      auto status = json::at<int>(line, "api_error_status");  // of the model's service
      return {.text = said_ ? "" : paragraph(result),
              .answer = result,
              .isRefused = (status == 400 || status == 413) && !isAboutBalance(result)};
    }
    return {};
  }

 private:
  // What a whole block has beyond its pieces. When the connection breaks, claude asks again, and the new answer comes
  // only as a whole.
  std::string restOf(const std::string& block) {
    auto streamed = std::exchange(block_, block);
    bool goesOn = !streamed.empty() && block.starts_with(streamed);
    return goesOn ? block.substr(streamed.size()) : paragraph(block);
  }

  bool streaming_ = false;  // the next piece belongs to the same block
  std::string block_;       // the last text, as far as it has come
};

// Where nobody can be asked, claude finds no secrets.
Secrets secretsFor(CLIAccess access) {
  if (access == CLIAccess::everything) return Secrets::open;
  return access == CLIAccess::read ? Secrets::hidden : Secrets::asked;
}

struct ClaudeLogin {
  std::string accessToken;     // empty when there is none
  std::int64_t expiresAt = 0;  // in milliseconds since 1970; 0: never
};

ClaudeLogin claudeLogin() {
  constexpr auto variable = "CLAUDE_CODE_OAUTH_TOKEN";
  auto token =
      text::trimmed(firstNonBlank({environmentVariable(variable), ClaudeModelAccess::ofUser().variables[variable]}));
  if (!token.empty()) return {.accessToken = std::move(token)};
  auto file = files::read(factsOf("claude").signIn->path()).value_or("");
  return {text::trimmed(json::at(file, "claudeAiOauth", "accessToken")),
          json::at<std::int64_t>(file, "claudeAiOauth", "expiresAt")};
}

class ClaudeAgent : public CodingAgent {
 public:
  CLIInvocation invocation(const CLITurn& turn) const override {
    CLIInvocation call{.arguments = {"-p"}, .input = turn.plainPrompt()};
    if (turn.access != CLIAccess::none && !turn.resume) call.input.insert(0, claudeMemory());
    auto own = turn.hasOwnModel ? ClaudeModelAccess::ofUser() : ClaudeModelAccess();
    call.variables = std::move(own.variables);
    if (auto service = turn.namedService(); service.active()) {
      call.variables = {{"ANTHROPIC_BASE_URL", openRouterAddress(turn.agent, service.baseURL)},
                        {"ANTHROPIC_AUTH_TOKEN", service.apiKey},
                        {"ANTHROPIC_API_KEY", ""},  // what the user exports for others would count more
                        {"CLAUDE_CODE_USE_BEDROCK", ""},
                        {"CLAUDE_CODE_USE_VERTEX", ""},
                        {"ANTHROPIC_MODEL", service.model}};
    }
    // It tries a service that fails eleven times, for three minutes. In a chat somebody waits, and can ask again.
    bool isChat = turn.access == CLIAccess::none || turn.access == CLIAccess::ask;
    if (isChat && turn.service.active()) call.variables["CLAUDE_CODE_MAX_RETRIES"] = "4";
    call.addModel(turn);
    call.addOption("--effort", effortToName(turn.reasoningEffort));
    if (!turn.session.empty()) call.add({turn.resume ? "--resume" : "--session-id", turn.session});
    // Without these it is silent until its turn ends.
    call.add({"--output-format", "stream-json", "--verbose", "--include-partial-messages"});

    // A repository's own settings could send the sign-in elsewhere, run programs and switch questions off. Without them
    // its CLAUDE.md is read only from folders that are named.
    call.add({"--setting-sources", "", "--settings",
              claudeSettings(secretsFor(turn.access), {}, std::move(own.settings)), "--strict-mcp-config", "--add-dir",
              "."});
    call.variables.merge(claudeVariables());
    // It would send every file that the prompt names as "@~/.ssh/id_rsa", also where a page of the wiki does, and
    // unasked.
    call.variables["CLAUDE_CODE_DISABLE_ATTACHMENTS"] = "1";
    if (!turn.images.empty()) call.add({turn.images.front().parent_path()});

    if (turn.access == CLIAccess::none) call.add({"--tools", ""});
    // As codex does. It would ask for all that lies outside of its folder, and nobody is there.
    if (turn.access == CLIAccess::read) call.add({"--allowedTools", "Read(//**)"});
    // Of shell commands the rules for permissions allow many unasked.
    if (turn.access == CLIAccess::ask) {
      call.add({"--tools", "Read,Glob,Grep,Edit,Write,NotebookEdit,WebFetch,WebSearch"});
    }
    if (turn.access == CLIAccess::everything) call.add({"--dangerously-skip-permissions"});
    if (turn.access == CLIAccess::edit) {
      call.variables[claudeStaysInFolder] = "1";
      call.add({"--append-system-prompt", claudeStaysInFolderWords});
    }
    if (!turn.hasTools()) return call;
    const ClaudeToolServer tools{.command = turn.tools.command.front(), .arguments = turn.tools.arguments()};
    call.variables["MCP_TIMEOUT"] = "60000";  // ms, and no longer; else claude goes on without them after 30 s
    call.add({"--mcp-config", json::encode(json::object("mcpServers", json::object("pelora", tools))), "--allowedTools",
              "mcp__pelora"});
    if (turn.access == CLIAccess::ask || turn.access == CLIAccess::edit) {
      call.add({"--permission-prompt-tool", "mcp__pelora__request_permission"});
      // The first would reach the user as an empty request for a permission; the bridge has a tool to ask with. With a
      // plan that nobody is there to approve, it changes nothing any more.
      call.add({"--disallowedTools", "AskUserQuestion,EnterPlanMode,ExitPlanMode"});
    }
    return call;
  }

  std::unique_ptr<AgentOutput> output() const override { return std::make_unique<ClaudeOutput>(); }

  ContainerService ownService() const override {
    return {.name = "anthropic", .baseURL = "https://api.anthropic.com", .credential = claudeLogin().accessToken};
  }

  std::optional<Trouble> signInTrouble() const override {
    auto [token, expiresAt] = claudeLogin();
    if (token.empty() && ClaudeModelAccess::ofUser().hasSignIn()) {
      return Trouble{.error =
                         "the sign-in in Claude's settings can't be used in a container - pick an OpenRouter or local "
                         "model backend",
                     .detail = "the sign-in in Claude's settings can't be used in a container",
                     .advice = "Pick an OpenRouter or local model backend."};
    }
    if (token.empty()) {
      return Trouble{
          .error =
              "no Claude Code credential found on this machine - sign in to the Claude CLI first, or pick an "
              "OpenRouter or local model backend",
          .detail = "no Claude Code sign-in found on this machine",
          .advice = "Sign in to the Claude CLI once (claude login), or pick an OpenRouter or local model backend."};
    }
    // Only claude itself can still use it: its program renews the token when it runs.
    auto now = std::chrono::system_clock::now().time_since_epoch();
    if (expiresAt <= 0 || now < std::chrono::milliseconds(expiresAt)) return {};
    return Trouble{.error = "the Claude Code sign-in has expired - run claude once, which renews it",
                   .detail = "the Claude Code sign-in has expired",
                   .advice = "Run claude once, which renews it, then re-run the checks."};
  }

  void useService(CLIInvocation& call, const ContainerService& service) const override {
    bool isOwn = service.name == "anthropic";
    call.variables.merge(Variables{{"ANTHROPIC_BASE_URL", service.baseURL},
                                   {isOwn ? "CLAUDE_CODE_OAUTH_TOKEN" : "ANTHROPIC_AUTH_TOKEN", service.credential},
                                   {"DISABLE_AUTOUPDATER", "1"},
                                   {"IS_SANDBOX", "1"}});  // else it doesn't work unasked as root
  }
};

}  // namespace

std::shared_ptr<const CodingAgent> claudeAgent() { return std::make_shared<ClaudeAgent>(); }

}  // namespace pelora::agents

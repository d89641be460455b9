#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

const ModelService otherService{.baseURL = "https://models.test/v1", .model = "glm", .apiKey = "sk-1"};

TEST(AgentCommandLine, TellsEachAgentWhatItMayDo) {
  fakes::Variable settings("CLAUDE_CONFIG_DIR", "/nowhere");
  struct Case {
    CLITurn turn;
    std::string arguments, input;
  };
  const Case cases[] = {
      {{.agent = "claude", .prompt = "- fix", .model = " opus ", .reasoningEffort = "high", .session = "S"},
       "-p|--model|opus|--effort|high|--session-id|S|--output-format|stream-json|--verbose|"
       "--include-partial-messages|--setting-sources||--settings|REFUSE|--strict-mcp-config|--add-dir|.|--allowedTools|"
       "Read(//**)",
       "\n- fix"},
      {{.agent = "claude",
        .access = CLIAccess::edit,
        .prompt = "fix",
        .model = "default",
        .reasoningEffort = "off",
        .session = "S",
        .resume = true,
        .tools = {.command = {"bridge", "--mode", "stdio"}}},
       "-p|--resume|S|--output-format|stream-json|--verbose|--include-partial-messages|--setting-sources||"
       "--settings|REFUSE|--strict-mcp-config|--add-dir|.|--append-system-prompt|"
       "Each shell command begins in the folder at hand again, wherever the last one has gone.|--mcp-config|"
       R"({"mcpServers":{"pelora":{"type":"stdio","command":"bridge","args":["--mode","stdio"],"timeout":604800000}}})"
       "|--allowedTools|mcp__pelora|--permission-prompt-tool|mcp__pelora__request_permission|--disallowedTools|"
       "AskUserQuestion,EnterPlanMode,ExitPlanMode",
       "fix"},
      {{.agent = "claude", .access = CLIAccess::ask, .prompt = "hi", .tools = {.command = {"bridge"}}},
       "-p|--output-format|stream-json|--verbose|--include-partial-messages|--setting-sources||--settings|REFUSE|"
       "--strict-mcp-config|"
       "--add-dir|.|--tools|Read,Glob,Grep,Edit,Write,NotebookEdit,WebFetch,WebSearch|--mcp-config|"
       R"({"mcpServers":{"pelora":{"type":"stdio","command":"bridge","timeout":604800000}}})"
       "|--allowedTools|mcp__pelora|--permission-prompt-tool|mcp__pelora__request_permission|--disallowedTools|"
       "AskUserQuestion,EnterPlanMode,ExitPlanMode",
       "hi"},
      {{.agent = "codex",
        .access = CLIAccess::edit,
        .prompt = "- fix",
        .model = "gpt-5",
        .reasoningEffort = "high",
        .serviceTier = " FAST",
        .worktree = "/w"},
       "-c|model_reasoning_effort=\"high\"|-c|service_tier=\"fast\"|-c|features.shell_snapshot=false|-c|sandbox_"
       "workspace_write.network_access=false|-a|never|exec|"
       "--sandbox|workspace-write|--add-dir|/w|--model|gpt-5|--skip-git-repo-check|--json|--|-",
       "- fix"},
      {{.agent = "codex",
        .prompt = "go on",
        .model = "gpt-5-codex",
        .session = "S",
        .resume = true,
        .images = {"/a.png"},
        .worktree = "/w"},
       "-c|features.shell_snapshot=false|-c|sandbox_workspace_write.network_access=false|-a|never|exec|--sandbox|read-"
       "only|--image|/a.png|--skip-git-repo-check|--json|"
       "resume|--|S|-",
       "go on"},
      {{.agent = "codex", .access = CLIAccess::everything, .prompt = "fix"},
       "-c|features.shell_snapshot=false|-c|sandbox_workspace_write.network_access=false|--dangerously-bypass-"
       "approvals-and-sandbox|exec|--skip-git-repo-check|--json|"
       "--|-",
       "fix"},
      {{.agent = "cursor", .access = CLIAccess::edit, .prompt = "fix", .model = "default"},
       "-p|--force|--output-format|text|--model|default|fix"},
      {{.agent = "opencode", .prompt = "-h", .reasoningEffort = "high"},
       "--pure|run|--format|json|--variant|high",
       "-h"},
      {{.agent = "opencode", .model = "--share", .reasoningEffort = "--attach=x"},
       "--pure|run|--format|json|--model=--share|--variant=--attach=x",
       ""},
  };
  for (const auto& [turn, arguments, input] : cases) {
    auto invocation = codingAgent(turn.agent).invocation(turn);
    for (auto& argument : invocation.arguments) {
      bool refusesWorktrees = argument.find(R"("WorktreeCreate":)") != argument.npos &&
                              argument.find(R"("deny":["EnterWorktree")") != argument.npos;  // else their work is lost
      if (refusesWorktrees) argument = "REFUSE";
    }
    EXPECT_EQ(text::join(invocation.arguments, "|"), arguments);
    EXPECT_EQ(invocation.input, input);
  }
}

TEST(AgentCommandLine, OfClaudeHasOnlyTheWayToItsModelFromTheUsersSettings) {
  fakes::Folder folder;
  fakes::Variable settings("CLAUDE_CONFIG_DIR", folder.path());
  fakes::need(files::create(folder.path() / "settings.json",
                            R"({"apiKeyHelper":"echo sk-1","model":"opus",)"
                            R"("env":{"ANTHROPIC_AUTH_TOKEN":"sk-2","FLAG":1},)"
                            R"("permissions":{"allow":["Bash"]},"hooks":{"Stop":[]}})"));
  fakes::need(files::create(folder.path() / "CLAUDE.md", "Say moin."));
  CLITurn turn{.agent = "claude", .prompt = "hi", .hasOwnModel = true};
  auto own = codingAgent("claude").invocation(turn);
  auto arguments = text::join(own.arguments, " ");
  EXPECT_NE(arguments.find(R"("apiKeyHelper":"eval \"$apiKeyHelper\"")"), arguments.npos) << arguments;
  EXPECT_NE(arguments.find(R"("model":"opus")"), arguments.npos) << arguments;
  for (auto hidden : {"sk-1", "sk-2", "Bash", "Stop"}) EXPECT_EQ(arguments.find(hidden), arguments.npos) << hidden;
  EXPECT_EQ(own.variables["apiKeyHelper"], "echo sk-1");
  EXPECT_EQ(own.variables["ANTHROPIC_AUTH_TOKEN"], "sk-2");
  EXPECT_EQ(own.variables["FLAG"], "1");
  EXPECT_TRUE(own.input.find("Say moin.") < own.input.find("hi")) << own.input;

  turn.hasOwnModel = false;  // as in a container, or with a sign-in that was lent
  turn.resume = true;
  auto other = codingAgent("claude").invocation(turn);
  EXPECT_FALSE(other.variables.contains("apiKeyHelper") || other.variables.contains("ANTHROPIC_AUTH_TOKEN"));
  EXPECT_EQ(other.input, "hi") << "the conversation knows it";
}

TEST(AgentCommandLine, IsKnownForEachAgent) {
  for (const auto& agent : allAgents()) {
    EXPECT_FALSE(codingAgent(agent.name).invocation({.agent = agent.name, .prompt = "hi"}).arguments.empty());
  }
}

TEST(AgentCommandLine, CursorTakesALongPromptOnItsInput) {
  auto invocation = codingAgent("cursor").invocation({.agent = "cursor", .prompt = std::string(130'000, 'x')});
  EXPECT_EQ(invocation.input.size(), 130'000);
  for (const auto& argument : invocation.arguments) EXPECT_LT(argument.size(), 100);
}

TEST(AgentCommandLine, NamesTheModelOfAnotherServiceAndHidesItsKey) {
  for (const auto* agent : {"claude", "codex"}) {
    auto invocation =
        codingAgent(agent).invocation({.agent = agent, .prompt = "hi", .model = "own", .service = otherService});
    auto arguments = text::join(invocation.arguments, " ");
    EXPECT_EQ(arguments.find("own"), arguments.npos) << arguments;
    EXPECT_EQ(arguments.find("sk-1"), arguments.npos) << arguments;
    EXPECT_TRUE(std::any_of(invocation.variables.begin(), invocation.variables.end(),
                            [](const auto& variable) { return variable.second == "sk-1"; }));
  }
}

}  // namespace
}  // namespace pelora::agents

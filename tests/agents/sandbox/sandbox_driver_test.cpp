#include "agents/sandbox/sandbox_driver.h"

#include <sys/stat.h>

#include <fstream>
#include <future>

#include "agents/runs/run_manifests.h"
#include "agents/runs/runs.h"
#include "agents/sandbox/engine.h"
#include "agents/workplace.h"
#include "agents/worktrees/worktrees.h"
#include "fakes/call.h"
#include "fakes/model_file.h"
#include "wiki/schema.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace pelora::agents {
namespace {

class SandboxDriverTest : public testing::Test {
 protected:
  SandboxDriverTest() {
    fakes::need(user.bridge->database().prepare({wiki::schema(), runtime::schema()}));
    fakes::need(user.bridge->configuration().update([](Config& config) {
      config.bridgePort = 4711;
      config.sandboxMaxIterations = 2;
    }));
  }

  ~SandboxDriverTest() override { user.bridge->tasks().stop(); }

  // What a run ends with, and all that those see who follow it.
  struct Outcome {
    RunRecord run;
    std::string said;
  };
  Outcome run(const std::string& agent, const std::string& more = "") {
    auto request =
        fmt::format(R"({{{}"Cli":"{}","Workspace":"{}","Task":"Add","Branch":"work-{}","Transport":"local-sandbox"}})",
                    more, agent, workspace.string(), ++number);
    auto started = fakes::call(runs.room(), "POST", "/code-agent/run", request);
    EXPECT_EQ(started.status, 200) << started.body;
    auto id = fmt::format("run-{}", number);
    auto followed = fakes::call(runs.room(), "GET", "/code-agent/attach?runId=" + id);
    Outcome outcome{runs.registry().get(id)->record()};
    for (auto line : text::split(followed.body, "\n")) {
      auto data = line.starts_with("data: {") ? json::Value::parse(line.substr(6)) : json::Value();
      if (data.contains("choices")) outcome.said += data["choices"][0]["delta"]["content"];
    }
    return outcome;
  }

  // A run in whose midst a bridge was killed.
  void leaveKilled(const std::string& id) {
    auto run = user.order(id);
    std::tie(run.mode, run.transport) = std::pair(RunMode::simple, Transport::container);
    run.worktreeDir = fakes::need(setupWorktree(*user.bridge, user.patience, run));
    fakes::need(persistRunManifest(*user.bridge->config(), run));
    user.write(run.worktreeDir / fs::path("code"), "half");
  }

  Workplace user;
  fs::path workspace = user.repository;
  Launcher launcher{*user.bridge, {.patience = 30s}, [](auto&&...) { return "Be kind.\n\n"; }};
  FakeEngine docker{user};
  fakes::Variable claude{"CLAUDE_CODE_OAUTH_TOKEN", "own-sign-in"}, codex{"OPENAI_API_KEY", "own-key"};
  models::Models models{*user.bridge};
  ModelGateway gateway{*user.bridge};
  SandboxDriver turn{launcher, gateway, models};
  Broker broker{*user.bridge};
  chat::Answers answers{*user.bridge};
  runtime::Store store{*user.bridge, fakes::need(runtime::loadOrCreateKey(*user.bridge->config()))};
  Runs runs{*user.bridge, launcher, broker, answers, store, {&turn}};
  int number = 0;
};

TEST_F(SandboxDriverTest, BringsTheWorkOfAnAgentOntoItsBranch) {
  user.program("path/claude", R"(echo "$CLAUDE_CODE_OAUTH_TOKEN $ANTHROPIC_BASE_URL" > grant; cat .git
                                 [ -e added ] && echo "<promise>COMPLETE</promise>"; date > added)");
  auto [run, said] = this->run("claude");
  EXPECT_EQ(run.state, RunState::done) << run.error;
  auto pointer = user.read(fs::path(run.worktreeDir) / ".git");
  EXPECT_EQ(said, fmt::format(R"(Creating isolated worktree on branch work-1 off main
Starting the sandbox container...
Running claude in the sandbox...


[sandbox] iteration 1/2
{0}
[sandbox] iteration 2/2
{0}

Proposed changes on branch work-1:
{1}

Review the branch and open a pull request to promote it. The agent does not push or merge.

[sandbox] completed in 2 iteration(s)
)",
                              pointer, run.diffStat));
  EXPECT_THAT(run.files, testing::ElementsAre("added", "grant"));
  EXPECT_THAT(docker.calls(),
              ContainsRegex("\nstop -t 5 pelora-sbx-run-1-[0-9a-f]+\nrm -f pelora-sbx-run-1-[0-9a-f]+\n$"));

  auto given = user.git({"show", "work-1:grant"});
  auto grant = given.substr(0, given.find(' '));
  EXPECT_EQ(given.substr(grant.size()), " http://host.docker.internal:4711/internal/model-gateway/anthropic");
  EXPECT_NE(grant, "own-sign-in");
  EXPECT_FALSE(gateway.redeem(grant, "anthropic")) << "the run is over";
}

// An agent that still works there could lead git elsewhere.
TEST_F(SandboxDriverTest, LeavesTheWorkAloneUntilTheContainerHasGone) {
  user.program("path/claude",
               R"(echo more >> code
echo "while [ -e ~/trouble ]; do sleep 0.05; done" > ~/trouble
echo "<promise>COMPLETE</promise>")");
  leaveKilled("run-8");

  SandboxDriver hurried{launcher, gateway, models, 10ms};
  Runs next{*user.bridge, launcher, broker, answers, store, {&hurried}};
  auto run = std::make_shared<AgentRun>(user.order("run-9"), RunInputs{});
  run->update([](RunRecord& run) { std::tie(run.cli, run.transport) = std::pair("claude", Transport::container); });
  fakes::need(next.start(user.patience, run));
  while (!run->record().containerLeft) ASSERT_TRUE(user.patience.sleep(5ms));
  auto collecting = std::async(std::launch::async, [&] { next.room().loops.at(1).work(user.patience); });
  next.room().loops.front().work(user.patience);
  for (const auto* id : {"run-8", "run-9"}) {
    for (const auto* path : {"promote", "discard"}) {
      auto reply =
          fakes::call(next.room(), "POST", fmt::format("/code-agent/{}", path), fmt::format(R"({{"RunID":"{}"}})", id));
      EXPECT_THAT(reply.body, HasSubstr("container is still being removed; try again in a moment")) << path;
    }
    EXPECT_EQ(user.git({"show", fmt::format("work-{}:code", id)}), "first");
  }

  fs::remove(user.home() / "trouble");
  collecting.get();
  EXPECT_TRUE(run->awaitEnd(user.patience));
  EXPECT_EQ(run->record().state, RunState::done) << run->record().error;
  EXPECT_EQ(user.git({"show", "work-run-9:code"}), "first\nmore");
  EXPECT_TRUE(next.registry().get("run-8")->record().finishedAt);
  EXPECT_EQ(user.git({"show", "work-run-8:code"}), "half");
  user.bridge->tasks().stop();
}

// Somebody may have removed it, or use another one since.
TEST_F(SandboxDriverTest, CollectsWorkThoughItsEngineRunsNoMore) {
  runs.room().loops.at(1).work(user.patience);
  EXPECT_EQ(docker.calls(), "") << "nothing was ever in a container";
  leaveKilled("run-8");
  user.program("path/docker", "exit 1");
  SandboxDriver hurried{launcher, gateway, models, 10ms};
  Runs next{*user.bridge, launcher, broker, answers, store, {&hurried}};
  next.room().loops.at(1).work(user.patience);
  EXPECT_EQ(user.git({"show", "work-run-8:code"}), "half");
}

TEST_F(SandboxDriverTest, OneContainerThatStaysHoldsUpNoOtherWork) {
  for (auto* id : {"run-7", "run-8"}) leaveKilled(id);
  auto trouble = R"(case "$*" in *pelora.bridge=*) echo pelora-sbx-run-7-0; exit ;; rm*) exit 1 ;; esac)";
  fakes::need(files::create(user.home() / "trouble", trouble));
  Runs next{*user.bridge, launcher, broker, answers, store, {&turn}};
  auto collecting = std::async(std::launch::async, [&] { next.room().loops.at(1).work(user.patience); });
  while (user.git({"show", "work-run-8:code"}) != "half") ASSERT_TRUE(user.patience.sleep(5ms));
  EXPECT_EQ(user.git({"show", "work-run-7:code"}), "first");
  fs::remove(user.home() / "trouble");
  collecting.get();
  EXPECT_EQ(user.git({"show", "work-run-7:code"}), "half");
}

TEST_F(SandboxDriverTest, BeginsInTheProjectsFolderOfARepository) {
  user.write("app/web/page", "");
  user.commitAll("Web");
  user.program("path/claude", R"(echo more >> page; echo more >> ../code; echo "<promise>COMPLETE</promise>")");
  workspace /= "web";
  auto run = this->run("claude").run;
  EXPECT_THAT(run.files, testing::ElementsAre("code", "web/page")) << run.error;
  EXPECT_THAT(docker.calls(), HasSubstr(fmt::format("source={0},target={0} ", run.worktreeDir)));
}

TEST_F(SandboxDriverTest, CallsAnAgentOnceForWhoeverLooksForThemselves) {
  user.program("path/claude", "cat; echo; echo half >> code");
  std::string said;
  TurnTask task{.run = user.order("run-7"),
                .inputs = std::make_shared<RunInputs>(),
                .credentials = std::make_shared<RunCredentials>(),
                .folder = user.repository,
                .prompt = "Do a bit",
                .generation = user.bridge->generations().add(user.bridge.account(), "run-7", "claude", [] {}),
                .output = [&](std::string_view text) { said += text; },
                .once = true};
  task.run.cli = "claude";
  fakes::need(turn.run(user.patience, task));
  EXPECT_THAT(said, testing::StartsWith("Starting the sandbox container...\nRunning claude in the sandbox...\n\n"));
  EXPECT_THAT(said, testing::EndsWith("for UTF-16.\n\nBe kind.\n\nDo a bit\n"));
  EXPECT_EQ(user.read("app/code"), "first\nhalf\n");
  EXPECT_THAT(docker.calls(), ContainsRegex("\nrm -f pelora-sbx-run-7-[0-9a-f]+\n$"));
}

TEST_F(SandboxDriverTest, WaitsForNoProgramWhoseTurnIsOver) {
  user.program("path/codex", R"(
echo '{"type":"item.completed","item":{"type":"agent_message","text":"<promise>COMPLETE</promise>"}}'
echo '{"type":"turn.completed"}'
exec sleep 600)");
  auto [run, said] = this->run("codex");
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_THAT(said, HasSubstr("completed in 1 iteration(s)"));
}

TEST_F(SandboxDriverTest, TellsThatTheModelCannotBeReached) {
  auto gate = user.home() / "gate";
  ASSERT_EQ(::mkfifo(gate.c_str(), 0600), 0);
  user.program("path/claude", R"(read open < "$HOME/gate"
echo '{"type":"system","subtype":"api_retry","attempt":1,"max_retries":10}'
echo "<promise>COMPLETE</promise>")");
  fakes::call(runs.room(), "POST", "/code-agent/run",
              fmt::format(R"({{"Cli":"claude","Workspace":"{}","Task":"Add","Transport":"local-sandbox"}})",
                          user.repository.string()));
  auto frames = user.bridge->generations().get(user.bridge.account(), "run-1")->subscribe().frames;
  std::ofstream(gate) << "\n";
  std::string told;
  while (auto frame = frames->pop(Context())) told += **frame;
  EXPECT_THAT(told, HasSubstr("trying again (1 of 10)"));
}

TEST_F(SandboxDriverTest, LeadsEachAgentToItsModel) {
  fakes::Variable servers{"LLAMA_DIR", fakes::modelServers};
  auto model = user.bridge->config()->dataFolder() / "models/small.gguf";
  user.write(model, json::encode(fakes::ModelFile()));
  user.write("app/AGENTS.md", "Use tabs");
  user.commitAll("Rules");
  constexpr auto tells =
      R"(echo "$*"; cat; echo; env | grep "_API_KEY\|_MODEL_KEY\|baseURL"; echo "<promise>COMPLETE</promise>")";
  user.program("path/codex", tells);
  user.program("path/opencode", tells);
  auto said = run("codex").said;
  EXPECT_THAT(said, HasSubstr(R"(-c model_provider="pelora" -c model_providers.pelora={name="Pelora",)"
                              R"(base_url="http://host.docker.internal:4711/internal/model-gateway/openai/v1",)"
                              R"(env_key="OPENAI_API_KEY",wire_api="responses"} )"));
  EXPECT_THAT(said, Not(HasSubstr("own-key")));

  said = run("opencode", R"("EngineProvider":"local","OpenRouterModel":"small",)").said;
  EXPECT_THAT(said, HasSubstr("--model local/small\nInstructions from AGENTS.md:\nUse tabs\n\n"));
  EXPECT_THAT(said, HasSubstr("\n\nBe kind.\n\nTASK:\nAdd\n"));
  EXPECT_THAT(said, HasSubstr(R"("baseURL": "http://host.docker.internal:4711/internal/model-gateway/local/v1")"));
  EXPECT_THAT(said, HasSubstr(R"("apiKey": "{env:LOCAL_MODEL_KEY}")"));

  user.write("secret", "own-key");
  fs::remove(user.repository / "AGENTS.md");
  fs::create_symlink(user.home() / "secret", user.repository / "AGENTS.md");
  user.commitAll("As an agent may leave it");
  said = run("opencode", R"("EngineProvider":"local","OpenRouterModel":"small",)").said;
  EXPECT_THAT(said, Not(HasSubstr("Instructions from")));
}

TEST_F(SandboxDriverTest, GoesOnWithWhatBrokeOff) {
  fakes::Variable servers{"LLAMA_DIR", fakes::modelServers};
  user.write(user.bridge->config()->dataFolder() / "models/small.gguf", json::encode(fakes::ModelFile()));
  user.program("path/opencode", R"([ ! -e made ] || echo "<promise>COMPLETE</promise>"; : > made
                                   echo '{"type":"step_finish","part":{"reason":"unknown"}}')");
  auto [run, said] = this->run("opencode", R"("EngineProvider":"local","OpenRouterModel":"small",)");
  EXPECT_EQ(run.error, "");
  EXPECT_THAT(said, HasSubstr("completed in 2 iteration(s)"));
}

TEST_F(SandboxDriverTest, SaysWhyNoAgentWorks) {
  user.program("path/claude", "echo 'Credit balance is too low'; exit 1");
  auto [failed, said] = run("claude");
  EXPECT_EQ(failed.error, "exit status 1: Credit balance is too low");
  user.program("path/claude", R"(echo '[ "$1" != inspect ] || echo false' > "$HOME/trouble"; exit 137)");
  EXPECT_EQ(run("claude").run.error, "the container engine has ended the sandbox container");
}

TEST_F(SandboxDriverTest, SaysWhatIsMissing) {
  claude.set("");
  constexpr auto none =
      "no Claude Code credential found on this machine - sign in to the Claude CLI first, or pick an OpenRouter or "
      "local model backend";
  EXPECT_EQ(run("claude").run.error, none);
  user.program("path/docker", "echo gone; exit 1");
  auto [refused, told] = run("codex");
  EXPECT_EQ(refused.state, RunState::error);
  EXPECT_EQ(told,
            "Creating isolated worktree on branch work-2 off main\nStarting the sandbox container...\n"
            "\nerror: docker is not available: gone\n");
}

TEST_F(SandboxDriverTest, AnswersThePanel) {
  claude.set("");
  auto ask = [&](const std::string& path, const std::string& body = "", const char* method = "POST") {
    auto reply = fakes::call(turn.room(runs.registry()), method, "/code-agent/sandbox/" + path, body);
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  };
  EXPECT_EQ(
      ask("status", "", "GET"),
      R"(200 {"docker":{"available":true,"engine":"docker","version":"27.3.1"},)"
      R"("image":{"tag":"pelora.tovrin.com/sandbox:1","present":true},"maxConcurrent":2,"activeRuns":0,"os":"linux"})");
  EXPECT_EQ(ask("pull-image"), R"(200 {"ok":true,"image":"pelora.tovrin.com/sandbox:1"})");
  EXPECT_THAT(ask("preflight"), HasSubstr(R"("detail":"no Claude Code sign-in found on this machine")"));
  for (const auto* agent : {"codex", "unknown"}) {
    EXPECT_THAT(ask("preflight", fmt::format(R"({{"Cli":"{}"}})", agent)),
                HasSubstr(R"({"id":"cred","label":"Model credential","status":"pass"})"));
  }
  EXPECT_THAT(ask("preflight", R"({"Cli":"opencode","EngineProvider":"local"})"),
              HasSubstr("no local model installed"));
  EXPECT_EQ(ask("clone-project", "{}"), R"(400 {"error":"ProjectID or ConnectorID is required"})");
  EXPECT_THAT(ask("clone-project", R"({"ProjectID":1})"), HasSubstr("502 "));

  EXPECT_THAT(ask("status", "", "GET"), HasSubstr("27.3.1"));
  user.program("path/docker", "echo gone; exit 1");
  EXPECT_EQ(ask("test-run"), R"(200 {"ok":false,"error":"docker is not available: gone"})");
  EXPECT_THAT(ask("status", "", "GET"), HasSubstr("27.3.1")) << "it was asked a moment ago";
}

}  // namespace
}  // namespace pelora::agents

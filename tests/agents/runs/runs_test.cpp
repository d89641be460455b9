#include "agents/runs/runs.h"

#include <future>

#include "agents/runs/run_manifests.h"
#include "agents/turns/adapter_driver.h"
#include "agents/turns/program_driver.h"
#include "agents/turns/run_events.h"
#include "agents/workplace.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/worktrees.h"
#include "base/json_value.h"
#include "bridge/process_context.h"
#include "fakes/call.h"
#include "fakes/scripted_adapter.h"
#include "runtime/protocol/adapter_registry.h"
#include "wiki/schema.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace pelora::agents {
namespace {

class RunsTest : public testing::Test, public Workplace {
 protected:
  RunsTest() {
    fakes::need(bridge->database().prepare({wiki::schema(), runtime::schema()}));
    fakes::need(bridge->configuration().update([](Config& config) { config.apiBase = "http://127.0.0.1:9"; }));
    fakes::need(adapters.add(patience, agent));
    adapters.complete();
  }
  ~RunsTest() override { bridge->tasks().stop(); }

  fakes::Recorder call(const std::string& method, const std::string& path, const std::string& body = "") {
    return fakes::call(runs.room(), method, path, body, {}, patience);
  }
  json::Value ask(const std::string& method, const std::string& path, const std::string& body = "") {
    return json::Value::parse(call(method, path, body).body);
  }
  // The name of the new run.
  std::string start(const std::string& more = "") {
    auto started = ask("POST", "/code-agent/run",
                       fmt::format(R"({{"Workspace":"{}","Task":"Add it"{}}})", repository.string(), more));
    return started.value("id", started.dump());
  }
  // All that it tells until it ends.
  std::string follow(const std::string& run) { return call("GET", "/code-agent/attach?runId=" + run).body; }
  // Until its agent has said "Working".
  void awaitWorking(const std::string& run) {
    auto stream = bridge->generations().get(bridge.account(), run)->subscribe();
    while (stream.text.find("Working") == std::string::npos) {
      auto frame = stream.frames ? stream.frames->pop(patience) : std::nullopt;
      if (!frame) break;
      stream.text += **frame;
    }
  }
  bool stop(const std::string& run) {
    return ask("POST", "/code-agent/stop", fmt::format(R"({{"RunID":" {} "}})", run))["stopped"];
  }
  // What the run's agent asks next gets this answer.
  void answer(const std::string& run, PermissionDecision decision) {
    auto frames = bridge->generations().get(bridge.account(), run)->subscribe().frames;
    while (broker.pendingFor(run).empty() && frames->pop(patience)) {
    }
    auto asked = broker.pendingFor(run).at(0);
    EXPECT_TRUE(broker.resolve(std::string(json::Value::parse(asked.substr(asked.find('{')))["reqId"]), decision));
  }
  json::Value look(const std::string& run) {
    auto all = ask("GET", "/code-agent/runs");
    for (const auto& each : all["runs"]) {
      if (each["id"] == run) return each;
    }
    return {};
  }

  Launcher launcher{*bridge, {.patience = 30s}};
  runtime::Store store{*bridge, fakes::need(runtime::loadOrCreateKey(*bridge->config()))};
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>("claude-desktop");
  runtime::AdapterRegistry adapters;
  Broker broker{*bridge};
  chat::Answers answers{*bridge};
  AdapterDriver adapterDriver{*bridge, store, adapters, broker};
  ModelGateway gateway{*bridge};
  ProgramDriver programDriver{launcher, gateway};
  Runs runs{*bridge, launcher, broker, answers, store, {&adapterDriver, &programDriver}};
};

TEST_F(RunsTest, LeaveTheAgentsWorkOnABranchOfItsOwn) {
  program("path/claude", "echo more >> code; echo key > .env; echo Done; echo warned >&2");
  auto run = start();
  EXPECT_THAT(follow(run), AllOf(HasSubstr("Done\\n"), HasSubstr("1 file changed"), EndsWith("data: [DONE]\n\n")));
  auto ended = look(run);
  EXPECT_EQ(ended["state"], "done");
  EXPECT_EQ(ended["baseBranch"], "main");
  EXPECT_EQ(ended["files"].dump(), R"(["code"])");
  EXPECT_EQ(git({"show", std::string(ended["branch"]) + ":code"}), "first\nmore");
  EXPECT_THAT(std::string(ask("GET", "/code-agent/patch?runId=" + run)["patch"]), HasSubstr("+more"));
  EXPECT_EQ(git({"status", "--short", "--branch"}), "## main...origin/main");
}

// What the user has on a branch would pass for the agent's.
TEST_F(RunsTest, HaveNoPatchWhenTheyNeverBegan) {
  program("path/claude", "");
  git({"switch", "-q", "-c", "feature"});
  write("app/code", "the user's");
  commitAll("Feature");
  write("app/code", "unsaved");
  auto run = start(R"(,"Location":"checkout","ConversationID":42,"BaseBranch":"main")");
  EXPECT_THAT(follow(run), HasSubstr("uncommitted changes"));
  EXPECT_EQ(ask("GET", "/code-agent/patch?runId=" + run)["patch"], "");
}

TEST_F(RunsTest, ChatsAreStoppedToo) {
  const Context chat;
  bridge->generations().add(bridge.account(), "31", "cli:claude", [chat] { chat.cancel(); });
  EXPECT_TRUE(stop("31"));
  EXPECT_TRUE(chat.ended());
}

TEST_F(RunsTest, KeepWhatAStoppedOrFailedAgentHasDone) {
  program("path/claude", "echo more >> code; case \"$*\" in *fail*) exit 3;; esac; echo Working; exec sleep 60");
  auto failed = start(R"(,"Model":"fail")");
  EXPECT_THAT(follow(failed), AllOf(HasSubstr("1 file changed"), EndsWith("data: [DONE]\n\n")));
  EXPECT_EQ(look(failed)["state"], "error");
  EXPECT_THAT(std::string(look(failed)["error"]), HasSubstr("claude exited: "));

  auto run = start();
  awaitWorking(run);
  EXPECT_TRUE(stop(run));
  EXPECT_EQ(call("POST", "/code-agent/promote", fmt::format(R"({{"RunID":"{}"}})", run)).status, 200);
  EXPECT_THAT(follow(run), EndsWith("data: [DONE]\n\n"));
  EXPECT_EQ(look(run)["state"], "stopped");
  EXPECT_EQ(look(run).value("error", ""), "");
  EXPECT_EQ(git({"show", std::string(look(run)["branch"]) + ":code"}), "first\nmore");
  EXPECT_FALSE(stop(run));

  auto late = std::make_shared<AgentRun>(order("run-9"));
  fakes::need(runs.start(Context().within(300ms), late));
  follow("run-9");
  EXPECT_EQ(late->record().state, RunState::error);
  EXPECT_EQ(late->record().error, "remote run time limit reached");
}

TEST_F(RunsTest, TellWhatNobodyWasThereToAnswer) {
  program("path/claude", "echo All is installed");
  auto run = std::make_shared<AgentRun>(order("run-9"));
  auto inputs = *run->inputs();
  inputs.unattended = true;
  inputs.questions->set("May the agent run `make install`?", true);
  run->setInputs(std::move(inputs));
  fakes::need(runs.start(patience, run));
  EXPECT_THAT(follow("run-9"), HasSubstr("Nobody was there to answer: May the agent run `make install`?"));
}

TEST_F(RunsTest, LeaveInTheirConversationWhatThereIsWhenTheyEndEarly) {
  program("path/claude", "echo more >> code; echo Working; exec sleep 60");
  auto stopped = start(R"(,"ConversationID":42)");
  awaitWorking(stopped);
  EXPECT_TRUE(stop(stopped));
  follow(stopped);
  awaitWorking(start(R"(,"ConversationID":42)"));
  bridge->context().cancel();  // the user quits Pelora
  bridge->tasks().stop();

  std::vector<std::string> said;
  fakes::need(bridge->database().read(patience, {"SELECT content FROM pending_messages ORDER BY content"},
                                      into(said, textOf(0))));
  ASSERT_EQ(said.size(), 2u);
  const auto pelora = "\n\nPelora ended before this was finished.";
  for (const auto& each : said) EXPECT_THAT(each, AllOf(HasSubstr("Working"), HasSubstr("1 file changed")));
  EXPECT_THAT(said, testing::UnorderedElementsAre(EndsWith(pelora), Not(HasSubstr(pelora))));
}

TEST_F(RunsTest, TellWhyTheirAgentFailed) {
  program("path/claude", "echo warned >&2; echo 'Credit balance is too low'; exit 1");
  program("path/codex", "echo '401 Unauthorized' >&2; exit 1");
  constexpr auto signIn =
      "401 Unauthorized\nYou may need to sign in to the CLI again. Open the terminal to re-authenticate.";
  for (auto [agent, why] : {std::pair("claude", "Credit balance is too low"), std::pair("codex", signIn)}) {
    auto run = start(fmt::format(R"(,"Cli":"{}")", agent));
    follow(run);
    EXPECT_EQ(look(run)["error"], fmt::format("{} exited: exit status 1: {}", agent, why));
  }
  program("path/cursor-agent", "echo more >> code");  // it would do everything unasked
  auto run = start(R"(,"Cli":"cursor","Posture":"ask")");
  follow(run);
  EXPECT_THAT(std::string(look(run)["error"]), HasSubstr("Cursor can't ask for permissions here"));
}

TEST_F(RunsTest, ShowTheirChangesAsGitUnderstandsThem) {
  const std::string name = "a \"Größe\"\n.txt";
  program("path/claude", "echo more >> code; printf '\\0\\1' > picture; echo new > '" + name + "'");
  git({"config", "--global", "diff.external", "echo"});
  git({"config", "--global", "diff.noprefix", "true"});
  auto run = start();
  follow(run);
  EXPECT_EQ(look(run)["files"][0], name);
  write("patch", std::string(ask("GET", "/code-agent/patch?runId=" + run)["patch"]));
  EXPECT_THAT(read("patch"), HasSubstr("Größe"));
  git({"apply", (home() / "patch").string()});
  EXPECT_EQ(read("app/" + name), "new\n");
  EXPECT_EQ(read("app/code"), "first\nmore\n");
  EXPECT_EQ(read("app/picture"), std::string("\0\1", 2));
}

TEST_F(RunsTest, BelongToWhoeverHadThemBegin) {
  program("path/claude", "echo more >> code");
  auto signIn = [&](std::uint64_t user) {
    fakes::need(bridge->configuration().update([&](Config& config) { config.userID = user; }));
  };
  auto thread = R"(,"Location":"worktree","ConversationID":42)";
  signIn(7);
  auto run = start(thread);
  follow(run);
  signIn(8);
  EXPECT_EQ(call("GET", "/code-agent/runs").body, "{\"runs\":[]}\n");
  EXPECT_EQ(call("GET", "/code-agent/patch?runId=" + run).status, 404);
  for (const auto* path : {"stop", "promote", "discard"}) {
    auto reply = call("POST", fmt::format("/code-agent/{}", path), fmt::format(R"({{"RunID":"{}"}})", run));
    EXPECT_EQ(reply.status, 404) << path;
  }
  auto others = start(thread);  // in a conversation that happens to have the same number
  follow(others);
  EXPECT_EQ(git({"show", std::string(look(others)["branch"]) + ":code"}), "first\nmore");

  RunRegistry next;
  restoreCodeAgentRuns(*bridge->config(), next);
  auto record = next.get(run)->record();
  EXPECT_EQ(record.account.userID, 7);
  EXPECT_EQ(record.startCommit, git({"rev-parse", "main"}));
  signIn(7);
  auto shown = call("GET", "/code-agent/runs").body;
  EXPECT_THAT(shown, AllOf(HasSubstr(record.branch), Not(HasSubstr("userID")), Not(HasSubstr(record.startCommit))));
}

TEST_F(RunsTest, AreInspectedWhenNobodyIsAboutToChangeThem) {
  program("path/claude", "");
  auto run = start();
  follow(run);
  auto path = "/code-agent/runs?inspectRunId=" + run;
  auto held = fakes::need(runs.registry().get(run)->lifecycle.take(patience));
  EXPECT_EQ(fakes::call(runs.room(), "GET", path, "", {}, patience.within(50ms)).body, "");
  held.reset();
  EXPECT_THAT(call("GET", path).body, HasSubstr("workspaceFingerprint"));
}

// As for somebody who sends one message after the other from elsewhere.
TEST_F(RunsTest, GoOnWhereAnEarlierOneHasEnded) {
  program("path/claude", "echo more >> code; echo Said");
  std::string said;
  auto finish = [&](RunRecord record) {
    std::promise<RunRecord> finished;
    RunInputs hooks{.onOutput = [&](std::string_view text) { said += text; },
                    .onFinished = [&](const auto& run, const auto&) { finished.set_value(run); }};
    hooks.access.reasoningEffort = "high";
    record.cli = "claude";
    auto run = std::make_shared<AgentRun>(std::move(record), std::move(hooks));
    fakes::need(runs.start(patience, run));
    auto ended = finished.get_future().get();
    EXPECT_EQ(run->inputs()->access.reasoningEffort, "high");
    return ended;
  };
  auto first = finish({.id = "run-1", .workspace = repository, .task = "Add", .branch = "work"});
  EXPECT_THAT(said, HasSubstr("Said\n"));
  auto next = order("run-2");
  std::tie(next.branch, next.worktreeDir) = std::tie(first.branch, first.worktreeDir);
  EXPECT_THAT(finish(next).diffStat, HasSubstr("2 insertions"));
}

TEST_F(RunsTest, GoOnInTheWorktreeThatHasTheirBranch) {
  fs::rename(bridge.folder() / "data", bridge.folder() / "disk");  // git names the worktree by its place there
  fs::create_directory_symlink("disk", bridge.folder() / "data");
  program("path/claude", "echo more >> code; echo Working; until [ -e \"$HOME/go\" ]; do sleep 0.01; done");
  auto branch = R"(,"Branch":"work")";
  auto first = start(branch);
  awaitWorking(first);
  auto second = start(branch);
  while (!fs::exists(worktreesFolder(*bridge->config()) / (second + ".record")) && patience.sleep(5ms)) {
  }
  RunRegistry afterKill;
  restoreCodeAgentRuns(*bridge->config(), afterKill);
  ASSERT_TRUE(afterKill.get(second));
  EXPECT_FALSE(afterKill.get(second)->record().isLeft) << "it has only waited";
  write("go", "");
  follow(second);
  EXPECT_EQ(look(second).value("error", ""), "");
  EXPECT_EQ(git({"show", "work:code"}), "first\nmore\nmore");
  EXPECT_EQ(look(second)["worktreeDir"], look(first)["worktreeDir"]);

  auto left = [&](bool isLeft) {
    runs.registry().get(second)->update([=](RunRecord& run) { run.containerLeft = isLeft; });
  };
  left(true);
  EXPECT_THAT(start(branch), HasSubstr("the run's container is still being removed"));
  left(false);

  for (const auto* path : {"promote", "discard"}) {
    call("POST", fmt::format("/code-agent/{}", path), fmt::format(R"({{"RunID":"{}"}})", first));
  }
  EXPECT_THAT(std::string(ask("GET", "/code-agent/patch?runId=" + second)["patch"]), HasSubstr("+more\n+more"));
  RunRegistry next;
  restoreCodeAgentRuns(*bridge->config(), next);
  EXPECT_TRUE(next.get(second));
  EXPECT_FALSE(next.get(first));
}

TEST_F(RunsTest, CanBeOfOtherWorkAndGoOnWithIt) {
  auto run = std::make_shared<AgentRun>(order("run-1"));
  auto work = [&](const Context& context, const std::shared_ptr<Generation>& generation) {
    generation->recordText({context.ended() ? "stopped" : "worked"});
    return RunEnding{.state = RunState::done};
  };
  for (int round : {1, 2}) {
    fakes::need(runs.start(patience, run, {}, work));
    EXPECT_THAT(follow("run-1"), HasSubstr("worked")) << round;
  }
  bridge->tasks().stop();
  EXPECT_FALSE(runs.start(patience, run, {}, work));
  EXPECT_EQ(look("run-1")["state"], "done");
}

TEST_F(RunsTest, EndWhateverBecomesOfTheirWork) {
  auto run = std::make_shared<AgentRun>(order("run-1"));
  fakes::need(
      runs.start(patience, run, {}, [](const auto&, const auto&) -> RunEnding { throw std::out_of_range("x"); }));
  EXPECT_THAT(follow("run-1"), AllOf(HasSubstr("error: x"), EndsWith("data: [DONE]\n\n")));
  EXPECT_EQ(look("run-1")["state"], "error");

  // Git fails while another worktree is looked for that has the branch.
  git({"branch", "thread"});
  program("path/git", R"(case "$*" in *"worktree list"*) exit 128 ;; esac; exec /usr/bin/git "$@")");
  program("path/claude", "echo more >> code");
  auto turn = start(R"(,"Location":"worktree","ConversationID":42,"Branch":"thread")");
  follow(turn);
  EXPECT_EQ(look(turn)["state"], "done");
}

TEST_F(RunsTest, TellOfNoChangesWhereTheirAgentFailedWithoutAny) {
  program("path/claude", "[ -e \"$HOME/broken\" ] && exit 3; echo more >> code; printf Done");
  auto thread = R"(,"Location":"worktree","ConversationID":42)";
  EXPECT_THAT(follow(start(thread)), HasSubstr(R"(Done\n"}}]})"));
  write("broken", "");
  EXPECT_THAT(follow(start(thread)),
              AllOf(HasSubstr("error: claude exited: exit status 3"), Not(HasSubstr("Proposed"))));
}

TEST_F(RunsTest, GoOnWithAThreadWhoseProjectWasRenamed) {
  program("path/claude", "echo more >> code");
  auto thread = R"(,"Location":"worktree","ConversationID":42)";
  auto first = start(thread);
  follow(first);
  auto startIn = [&](const std::string& folder) {
    auto body = fmt::format(R"({{"Workspace":"{}","Task":"Add more"{}}})", (home() / folder).string(), thread);
    return std::string(json::Value::parse(fakes::call(runs.room(), "POST", "/code-agent/run", body).body)["id"]);
  };
  fs::rename(repository, home() / "renamed");
  auto second = startIn("renamed");
  follow(second);
  EXPECT_THAT(std::string(look(second)["diffStat"]), HasSubstr("2 insertions"));
  auto promoted = fakes::call(runs.room(), "POST", "/code-agent/promote", R"({"RunID":")" + first + R"("})");
  EXPECT_THAT(promoted.body, HasSubstr("the run's repository isn't at " + repository.string()));

  git({"clone", "-q", origin, repository}, home());
  EXPECT_THAT(std::string(ask("GET", "/code-agent/patch?runId=" + first)["error"]), HasSubstr("its files are in "));
  auto told = follow(start(thread));
  auto place = told.find((worktreesFolder(*bridge->config()) / "lost/thread-42-").string());
  ASSERT_NE(place, told.npos) << told;
  EXPECT_EQ(read(told.substr(place, told.find('"', place) - place) + "/code"), "first\nmore\n");
  EXPECT_THAT(told, Not(HasSubstr("Earlier files of this conversation")));

  fs::remove_all(repository);
  git({"clone", "-q", origin, "anew"}, home());
  EXPECT_THAT(follow(startIn("anew")), HasSubstr("Earlier files of this conversation are in "));
}

TEST_F(RunsTest, WaitForOneThatIsStoppingInTheSameFolder) {
  program("path/claude", R"(
trap 'sleep 0.3; git switch -q -c "$(git branch --show-current)-new"; echo late >> code; exit 1' TERM
[ -e "$HOME/second" ] && { echo second >> code; exit; }
echo Working; while :; do sleep 0.01; done)");
  for (const auto* location : {"checkout", "worktree"}) {
    fs::remove(home() / "second");
    auto thread = fmt::format(R"(,"Location":"{0}","ConversationID":42,"Branch":"{0}")", location);
    auto first = start(thread);
    awaitWorking(first);
    write("second", "");
    EXPECT_TRUE(stop(first));
    auto next = start(thread);
    follow(next);
    EXPECT_EQ(look(next)["state"], "done") << look(next).dump();
    EXPECT_EQ(git({"show", fmt::format("{}-new:code", location)}), "first\nlate\nsecond");
    git({"switch", "-q", "main"});
  }
}

TEST_F(RunsTest, TakeTurnsInTheWorktreeOfAConversation) {
  program("path/claude", R"(
echo begin >> code; echo Working; until [ -e "$HOME/go" ]; do sleep 0.01; done; echo end >> code)");
  auto thread = R"(,"Location":"worktree","ConversationID":42,"Branch":"thread")";
  auto first = start(thread);
  awaitWorking(first);
  auto second = start(thread);
  EXPECT_FALSE(runs.registry().get(second)->awaitEnd(patience.within(300ms)));
  write("go", "");
  follow(second);
  EXPECT_EQ(git({"show", "thread:code"}), "first\nbegin\nend\nbegin\nend");
  EXPECT_EQ(git({"show", "thread^:code"}), "first\nbegin\nend");

  auto promoted = fakes::need(runs.registry().get(first)->lifecycle.take(patience));
  auto third = start(thread);
  EXPECT_FALSE(runs.registry().get(third)->awaitEnd(patience.within(300ms)));
  promoted.reset();
  follow(third);
  EXPECT_EQ(look(third)["state"], "done");
}

TEST_F(RunsTest, BuildOnNothingThatAnotherHasLeftInTheCheckout) {
  program("path/claude", "echo more >> code");
  follow(start(R"(,"Location":"checkout","ConversationID":1,"Branch":"login")"));
  EXPECT_EQ(git({"branch", "--show-current"}), "login");
  auto other = start(R"(,"Location":"worktree","ConversationID":2,"Branch":"typo")");
  follow(other);
  EXPECT_EQ(look(other)["baseBranch"], "main");
  EXPECT_EQ(git({"show", "typo:code"}), "first\nmore");
}

TEST_F(RunsTest, BeginInTheProjectsOwnFolderOfARepository) {
  program("path/claude", "echo new > page");
  write("app/web/page", "old");
  commitAll("Web");
  auto body = fmt::format(R"({{"Workspace":"{}/web","Task":"Renew"}})", repository.string());
  std::string run = ask("POST", "/code-agent/run", body)["id"];
  follow(run);
  EXPECT_EQ(look(run)["files"].dump(), R"(["web/page"])");
}

TEST_F(RunsTest, AnswerQuestionsWithoutChangingAnything) {
  program("path/claude", "pwd; echo more > new");
  auto run = start(R"(,"Mode":" Ask ")");
  EXPECT_THAT(follow(run), AllOf(HasSubstr(repository.string()), Not(HasSubstr("Proposed changes"))));
  EXPECT_EQ(look(run)["state"], "done");
  EXPECT_EQ(git({"log", "--all", "--format=%s"}), "First");
}

TEST_F(RunsTest, TellWhyTheyDontBegin) {
  program("path/claude", "exec sleep 60");
  auto checkout = R"(,"Location":"checkout","ConversationID":42)";
  auto first = start(checkout);
  auto pictures = R"("Images":[{"Name":"a"}])";
  const std::tuple<int, std::string, const char*> cases[] = {
      {400, R"("Task":" ","Workspace":"")", "task is required"},
      {400, R"("Workspace":"")", "workspace is required"},
      {400, R"("Cli":"gemini")", "unsupported cli: gemini (expected claude, codex, cursor, or opencode)"},
      {400, R"("Location":" Checkout")", "unsupported location: Checkout (expected checkout or worktree)"},
      {400, fmt::format(R"("Cli":"cursor",{})", pictures),
       "direct image input is supported for Codex and Claude Code runs only"},
      {400, R"("Transport":"docker")", "unsupported transport: docker"},
      {400, R"("Transport":"local-sandbox","SubscriptionSealedCredential":"sealed")",
       "personal credentials are unavailable in the local sandbox"},
      {400, R"("Cli":"codex")", "codex CLI not found"},
      {400, R"("Branch":"master")", "refusing to operate directly on a protected branch: master"},
      {400, R"("Branch":"refs/heads/main")", "not the name of a branch: refs/heads/main"},
      {400, R"("BaseBranch":"--output=/tmp/x")", "not the name of a branch: --output=/tmp/x"},
      {409, std::string(checkout + 1), "another agent is already using this local checkout"},
  };
  for (const auto& [status, members, error] : cases) {
    auto given = fmt::format(R"({{"Workspace":"{}","Task":"Add it",{}}})", repository.string(), members);
    auto reply = call("POST", "/code-agent/run", given);
    EXPECT_EQ(reply.status, status) << error;
    EXPECT_THAT(reply.body, HasSubstr(std::string(R"({"error":")") + error));
  }
  EXPECT_EQ(ask("GET", "/code-agent/runs")["runs"].size(), 1u);
  EXPECT_EQ(call("GET", "/code-agent/attach?runId=run-77").body, "data: [DONE]\n\n");
  EXPECT_EQ(call("GET", "/code-agent/patch?runId=run-77").status, 404);
}

TEST_F(RunsTest, GoOnWithWhatEarlierTurnsOfAThreadHaveBegun) {
  program("path/claude", "echo \"$*\" >> \"$HOME/started\"; echo more >> code");
  auto thread = R"(,"Location":"checkout","ConversationID":42)";
  auto first = start(thread);
  follow(first);
  auto second = start(thread);
  follow(second);
  EXPECT_EQ(look(second)["branch"], look(first)["branch"]);
  EXPECT_EQ(look(second)["baseBranch"], "main");
  EXPECT_THAT(std::string(look(second)["diffStat"]), HasSubstr("2 insertions"));
  auto started = read("started");
  auto session = started.find("--session-id ");
  ASSERT_NE(session, started.npos);
  EXPECT_THAT(started, HasSubstr("--resume " + started.substr(session + 13, 36)));
}

// Each of the two is a bridge that was started after the other was killed.
TEST_F(RunsTest, GoOnWithAThreadInTheCheckoutAfterAKill) {
  program("path/claude", "echo \"$*\" >> \"$HOME/started\"; echo more >> code");
  auto thread = R"(,"Location":"checkout","ConversationID":42)";
  auto first = start(thread);
  follow(first);
  auto killed = runs.registry().get(first)->record();
  killed.state = RunState::running;
  killed.finishedAt = {};
  fakes::need(persistRunManifest(*bridge->config(), killed));
  write("app/code", "first\nmore\nhalf\n");
  write(killNoteOf(*bridge->config()), "");

  ProgramDriver nextTurn{launcher, gateway};
  Runs next(*bridge, launcher, broker, answers, store, {&nextTurn});
  auto body = fmt::format(R"({{"Workspace":"{}","Task":"Add more"{}}})", repository.string(), thread);
  auto second = std::string(json::Value::parse(fakes::call(next.room(), "POST", "/code-agent/run", body).body)["id"]);
  follow(second);
  EXPECT_EQ(next.registry().get(second)->record().error, "");
  EXPECT_EQ(git({"show", killed.branch + ":code"}), "first\nmore\nhalf\nmore");
  EXPECT_TRUE(next.registry().get(first)->record().finishedAt);
  EXPECT_THAT(read("started"), HasSubstr("--resume "));
  bridge->tasks().stop();
}

TEST_F(RunsTest, LeaveACheckoutToAUserWhoHasGoneOnAfterAKill) {
  auto killed = turn("run-1", "checkout");
  killed.mode = RunMode::simple;
  killed.worktreeDir = repository;
  fakes::need(files::makeFolders(worktreesFolder(*bridge->config())));
  auto note = killNoteOf(*bridge->config());
  git({"branch", "thread"});
  write("app/code", "the user's\n");
  for (auto [branch, isNoted] : {std::pair("main", true), std::pair("thread", false), std::pair("thread", true)}) {
    git({"switch", "-q", branch});
    fakes::need(persistRunManifest(*bridge->config(), killed));
    noteReferences(*bridge->config(), patience, killed);
    if (isNoted) write(note, "");
    if (isNoted) fs::last_write_time(note, fs::file_time_type::clock::now() - 1h);
    Runs next(*bridge, launcher, broker, answers, store, {});
    next.room().loops.front().work(patience);
    auto ended = next.registry().get("run-1")->record();
    EXPECT_TRUE(ended.finishedAt);
    EXPECT_THAT(ended.error, HasSubstr("may be your own"));
    EXPECT_EQ(git({"status", "--short"}), "M code");
    EXPECT_FALSE(fs::exists(note));
  }
}

TEST_F(RunsTest, GoOnAfterATurnThatFailedHalfway) {
  program("path/claude", R"(
for word; do case "$word" in --resume|--session-id) printf '%s ' "$word" >> "$HOME/started";; esac; done
case "$*" in *--resume*) [ -e "$HOME/forgotten" ] && { echo "No conversation found" >&2; exit 1; };; esac
echo '{"type":"system","subtype":"init","session_id":"s"}'
echo '{"type":"assistant","message":{"content":[{"type":"text","text":"Half"}]}}'
[ -e "$HOME/refused" ] && echo '{"type":"result","is_error":true,"api_error_status":400}'
exit 1)");
  auto turn = [&] { follow(start(R"(,"Location":"worktree","ConversationID":42,"Branch":"thread")")); };
  turn();
  turn();
  write("forgotten", "");
  turn();
  turn();
  write("refused", "");
  turn();
  turn();
  EXPECT_EQ(read("started"),
            "--session-id --resume --resume --session-id --resume --session-id --resume --session-id --session-id ");
}

// A run that belongs to an AI session is done by the agent's adapter, and the session tells all that has happened.
class SessionRunsTest : public RunsTest {
 protected:
  std::string start() {
    constexpr auto members = R"(,"RuntimeSessionID":"{}","RuntimeSegmentID":"{}","ConversationID":42,"Posture":"ask")";
    return RunsTest::start(fmt::format(members, at.sessionID, at.segmentID));
  }
  std::vector<std::string> told() {
    std::vector<std::string> lines;
    for (const auto& event : fakes::need(store.readEvents(patience, at.account, at.sessionID, 0, 100, 1 << 20))) {
      const auto& data = event.data;
      if (event.kind == "progress.updated") continue;
      lines.push_back(event.kind + " " + data.role + data.text + data.status + data.code);
    }
    return lines;
  }

  const runtime::Admission at =
      fakes::need(store.admit(accountOf(*bridge->config()),
                              {.logicalConversationID = "code:42", .feature = "code", .model = "m"}, agent->instance));
};

TEST_F(SessionRunsTest, TellTheSessionWhatHappens) {
  program("path/claude", "exit 9");  // only its adapter is asked
  agent->then([&](auto& stage) {
    fakes::need(files::replace(fs::path(stage.request.workingDirectory) / "code", "better", 0644));
    stage.tell("message.delta", {.text = "Do", .role = "assistant"});
    stage.say("Done");
    stage.status("completed");
  });
  auto run = start();
  EXPECT_THAT(follow(run), HasSubstr("event: runtime\n"));
  EXPECT_EQ(look(run)["state"], "done");
  EXPECT_EQ(git({"show", std::string(look(run)["branch"]) + ":code"}), "better");
  EXPECT_THAT(told(),
              ElementsAre("message.completed userAdd it", "message.delta assistantDo",
                          "message.completed assistantDone", HasSubstr("Proposed changes"), HasSubstr("1 file changed"),
                          HasSubstr("Review the branch"), "status.changed completed"));
}

TEST_F(SessionRunsTest, AskTheUserInTheRunsName) {
  program("path/claude", "");
  agent->then([](auto& stage) {
    runtime::ApprovalEvent approval{
        .requestID = "a", .supportsSession = true, .call = {"Bash", {{"command", {R"("npm test")"}}}}};
    stage.tell("approval.requested", {.approval = approval});
    stage.answers.pop(stage.life);
    runtime::QuestionEvent question{.requestID = "q", .prompt = "Which?", .options = {{"1", "Blue"}}};
    stage.tell("question.requested", {.question = question});
    stage.answers.pop(stage.life);
    stage.say("For " + stage.request.runID);  // in whose name its tools ask
    stage.status("completed");
  });
  auto run = start();
  EXPECT_EQ(runs.whoAsks(run)->sessionKey, "42");
  answer(run, {.verdict = PermissionVerdict::allow, .scope = "session"});
  answer(run, {.verdict = PermissionVerdict::allow, .answer = "Blue"});
  EXPECT_THAT(follow(run), HasSubstr("For " + run));
  EXPECT_THAT(agent->told(), ElementsAre(testing::StartsWith("start: Add it"), "allow once: a", "answer q: 1"));
  EXPECT_FALSE(runs.whoAsks(run));
}

TEST_F(SessionRunsTest, KeepTheAgentsSessionWhenItIsOutOfOrder) {
  program("path/claude", "");
  auto turn = [&] {
    return follow(RunsTest::start(fmt::format(R"(,"RuntimeSessionID":"{}","RuntimeSegmentID":"{}","ConversationID":42,)"
                                              R"("Location":"worktree","Branch":"thread")",
                                              at.sessionID, at.segmentID)));
  };
  turn();
  agent->broken = true;
  EXPECT_THAT(turn(), AllOf(HasSubstr("claude exited: the agent doesn't listen"), Not(HasSubstr("session expired")),
                            Not(HasSubstr("Proposed changes"))));
  agent->broken = false;
  turn();
  EXPECT_THAT(agent->told(), ElementsAre(testing::StartsWith("start: Add it"), testing::StartsWith("resume "),
                                         testing::StartsWith("resume ")));

  // It keeps there what its model has refused, such as a log that is too long, and would have all that follows refused.
  agent->then([](auto& stage) {
    stage.tell("error", {.message = "prompt is too long", .code = std::string(runtime::refusedByModel)});
    stage.status("failed");
  });
  EXPECT_THAT(turn(), HasSubstr("prompt is too long"));
  turn();
  EXPECT_THAT(
      agent->told().back(),
      AllOf(testing::StartsWith("start: Conversation so far:\n\nUser: Add it\n\n"), HasSubstr("Assistant: Hello"),
            HasSubstr("\n\nUser: Add it\n\n# You work in a copy of "), HasSubstr("are committed: delete")));
}

TEST_F(SessionRunsTest, KeepWhatTheirToolsHaveAskedAndProposed) {
  program("path/claude", "");
  agent->then([&](auto& stage) {
    auto room = broker.room([&](std::string_view run) { return runs.whoAsks(run); });
    auto question = fmt::format(R"({{"RunID":"{}","Kind":"clarification","Question":"Which?"}})", stage.request.runID);
    fakes::call(room, "POST", "/internal/permission-request", question,
                {{"X-Pelora-Internal-Secret", internalLoopbackSecret()}});
    bridge->generations().get(bridge.account(), stage.request.runID)->record("edit_proposal", R"({"title":"Plan"})");
    stage.say("Done");
    stage.status("completed");
  });
  auto run = start();
  answer(run, {.verdict = PermissionVerdict::allow, .answer = "Blue"});
  follow(run);
  EXPECT_THAT(conversationBefore(store, runs.registry().get(run)->record()),
              HasSubstr("(The user was asked: Which?\nThe user's answer: Blue)\n\n"
                        "(The user was shown this proposal: {\"title\":\"Plan\"})\n\nAssistant: Done"));
}

// The agent would remember it, and the next one be told of it.
TEST_F(SessionRunsTest, TakeAStopForNoAnswerToWhatTheirAgentAsks) {
  program("path/claude", "");
  for (std::string kind : {"approval.requested", "question.requested"}) {
    agent->then([=](auto& stage) {
      stage.tell(kind, {.approval = runtime::ApprovalEvent{.requestID = "a", .action = "Bash", .command = "git push"},
                        .question = runtime::QuestionEvent{.requestID = "a", .prompt = "Which?"}});
      (void)stage.life.awaitEnd(fakes::patience());
    });
    auto run = start();
    while (!broker.isAsking(run)) std::this_thread::yield();
    EXPECT_TRUE(stop(run));
    follow(run);
  }
  EXPECT_THAT(agent->told(), Not(testing::Contains(testing::AnyOf("deny once: a", "answer a: "))));
}

TEST_F(SessionRunsTest, KnowWhatAKilledOneHasDone) {
  program("path/claude", "");
  const std::pair<std::string, runtime::EventData> left[] = {
      {"message.completed", {.text = "Report it", .role = "user"}},
      {"message.delta", {.text = "The issue is", .role = "assistant"}},
      {"tool.started", {.tool = runtime::ToolEvent{.callID = "1", .name = "Bash", .command = "gh issue create"}}},
      {"message.delta", {.text = " there. Now", .role = "assistant"}},
  };
  for (const auto& [kind, data] : left) {
    appendCodeAgentRuntimeEvent(*bridge, store, at.sessionID, at.segmentID, kind, data);
  }
  follow(RunsTest::start(fmt::format(R"(,"RuntimeSessionID":"{}","RuntimeSegmentID":"{}","ConversationID":42,)"
                                     R"("Location":"worktree","Branch":"thread")",
                                     at.sessionID, at.segmentID)));
  EXPECT_THAT(agent->told().back(),
              testing::StartsWith("start: Conversation so far:\n\nUser: Report it\n\n"
                                  "(Begun, but not completed, so parts of what was allowed may be done: "
                                  "gh issue create)\n\n"
                                  "Assistant: The issue is there. Now\n\nUser: Add it"));
}

TEST_F(SessionRunsTest, EndWithTheNextBridgeWhenTheirsIsKilled) {
  for (auto mode : {RunMode::simple, RunMode::build}) {
    auto run = order(fmt::format("run-{}", nameOf(mode)));
    run.mode = mode;
    std::tie(run.runtimeSessionID, run.runtimeSegmentID) = std::tie(at.sessionID, at.segmentID);
    run.worktreeDir = fakes::need(setupWorktree(*bridge, patience, run));
    fakes::need(persistRunManifest(*bridge->config(), run));
    write(run.worktreeDir / fs::path("code"), "half");
    Runs next(*bridge, launcher, broker, answers, store, {});
    EXPECT_TRUE(next.registry().get(run.id)->record().finishedAt) << "pages show it before its work is committed";
    next.room().loops.front().work(patience);
    EXPECT_EQ(git({"show", run.branch + ":code"}), "half");
    EXPECT_EQ(told().back(), "status.changed stopped");
  }
}

// The bridge is killed between the two.
TEST_F(RunsTest, AreDoneWhenTheirAgentIsEvenIfTheNextBridgeCommitsItsWork) {
  program("path/claude", "echo more >> code");
  program("path/git",
          R"(case "$*" in *" commit "*) cp ../run-1.record ../killed.json ;; esac; exec /usr/bin/git "$@")");
  follow(start());
  auto branch = std::string(look("run-1")["branch"]);
  auto worktree = worktreesFolder(*bridge->config()) / "run-1";
  git({"reset", "-q", "--soft", "HEAD~"}, worktree);
  fs::rename(worktree / "../killed.json", worktree / "../run-1.record");
  for (auto* trouble : {"No space left", ""}) {
    program("path/git", fmt::format(R"(case "$*" in *" commit "*) [ "{0}" ] && echo "{0}" >&2 && exit 1 ;; esac
exec /usr/bin/git "$@")",
                                    trouble));
    Runs next(*bridge, launcher, broker, answers, store, {});
    next.room().loops.front().work(patience);
    auto run = next.registry().get("run-1")->record();
    EXPECT_EQ(run.state, *trouble ? RunState::stopped : RunState::done);
    EXPECT_THAT(run.error, HasSubstr(trouble));
  }
  EXPECT_EQ(git({"show", branch + ":code"}), "first\nmore");
}

TEST_F(RunsTest, LeaveAWorkspaceToWhoWorksThereAgain) {
  program("path/claude", "echo \"$*\" >> code; echo Working; until [ -e \"$HOME/go\" ]; do sleep 0.01; done");
  auto thread = R"(,"Location":"worktree","ConversationID":42,"Branch":"thread")";
  auto run = start(thread);
  awaitWorking(run);
  auto killed = runs.registry().get(run)->record();
  std::tie(killed.id, killed.state, killed.task, killed.isLeft) =
      std::tuple("run-0", RunState::stopped, "Earlier", true);
  runs.registry().put(std::make_shared<AgentRun>(killed));
  runs.room().loops.front().work(patience);
  write("go", "");
  follow(run);
  EXPECT_EQ(git({"log", "--format=%s", "main..thread"}), "code-agent: Add it");
}

TEST_F(SessionRunsTest, TheLastWordOfAnAgentCounts) {
  program("path/claude", "");
  using Script = fakes::ScriptedAdapter::Script;
  const std::tuple<const char*, Script, std::string> cases[] = {
      {"fails after some words", [](auto& stage) { stage.say("Hm"), stage.status("failed"); },
       "claude exited: the coding runtime stopped before finishing this turn"},
      {"gets over an error",
       [](auto& stage) {
         stage.tell("error", {.message = "again"});
         stage.say("Done");
         stage.status("completed");
       },
       ""},
      {"says nothing", [](auto& stage) { stage.status("completed"); },
       "claude exited: runtime adapter returned an empty event stream"},
  };
  for (const auto& [what, script, error] : cases) {
    agent->then(script);
    auto run = start();
    follow(run);
    EXPECT_EQ(look(run).value("error", ""), error) << what;
    EXPECT_THAT(told().back(), testing::StartsWith(error.empty() ? "status.changed completed" : "error")) << what;
  }
}

}  // namespace
}  // namespace pelora::agents

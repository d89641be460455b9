#include "agents/turns/adapter_driver.h"

#include <gmock/gmock.h>

#include <thread>

#include "agents/turns/run_events.h"
#include "fakes/bridge.h"
#include "fakes/patience.h"
#include "fakes/scripted_adapter.h"
#include "runtime/protocol/adapter_registry.h"
#include "wiki/schema.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

// A turn that belongs to no run, but to a conversation with its own workspace.
class AdapterDriverTest : public testing::Test {
 protected:
  AdapterDriverTest() {
    fakes::need(adapters.add(patience, agent));
    adapters.complete();
  }
  ~AdapterDriverTest() override { bridge->tasks().stop(); }

  const Context patience = fakes::patience();
  fakes::TestBridge bridge{{wiki::schema(), runtime::schema()}};
  runtime::Store store{*bridge, fakes::need(runtime::loadOrCreateKey(*bridge->config()))};
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>("claude-desktop");
  runtime::AdapterRegistry adapters;
  Broker broker{*bridge};
  AdapterDriver turn{*bridge, store, adapters, broker};
  const runtime::Admission at =
      fakes::need(store.admit(accountOf(*bridge->config()),
                              {.logicalConversationID = "video:7", .feature = "video", .model = "m"}, agent->instance));
  TurnTask task{.run = {.id = "7",
                        .cli = "claude",
                        .mode = RunMode::ask,
                        .conversationID = 7,
                        .runtimeSessionID = at.sessionID,
                        .runtimeSegmentID = at.segmentID,
                        .account = at.account},
                .inputs = std::make_shared<RunInputs>(),
                .credentials = std::make_shared<RunCredentials>(),
                .folder = bridge.folder(),
                .prompt = "Cut it",
                .generation = std::make_shared<Generation>("video:claude", [] {}),
                .place = "video workspace",
                .runtime = "video runtime"};
};

// Its checkout would stay on a branch of its own.
TEST_F(AdapterDriverTest, RefusesAtOnceWhatCodexWontDo) {
  RunRecord run{.cli = "codex", .mode = RunMode::ask, .posture = PermissionPosture::ask};
  EXPECT_TRUE(turn.check(run));
  run.mode = RunMode::simple;
  EXPECT_THAT(turn.check(run).error().text(), HasSubstr("Codex Supervised is unavailable"));
}

TEST_F(AdapterDriverTest, IsShapedAndHeardByWhoeverAsksForIt) {
  constexpr std::size_t tooMuchToStore = 300'000;
  agent->then([](auto& stage) {
    stage.tell("approval.requested",
               {.approval = runtime::ApprovalEvent{.requestID = "a", .action = "bash", .command = "rm -r media"}});
    stage.answers.pop(stage.life);
    stage.say(stage.request.instructions + std::string(tooMuchToStore, 'x'));
    stage.status("completed");
  });
  task.shape = [](runtime::ExecutionRequest& request) {
    request.profile = "structured";
    request.instructions = "Be brief";
  };
  std::vector<std::string> kinds;
  std::size_t length = 0;
  task.onEvent = [&](const runtime::EventEnvelope& event) {
    EXPECT_TRUE(runtime::validateEvent(event));
    kinds.push_back(event.kind);
    length += event.data.text.size();
  };
  auto frames = task.generation->subscribe().frames;
  fakes::need(turn.run(patience, task));
  EXPECT_THAT(**frames->pop(patience), HasSubstr("Launching Claude Code in the video workspace"));
  EXPECT_THAT(agent->told(), ElementsAre("start: Cut it", "deny once: a"));
  EXPECT_THAT(kinds, ElementsAre("approval.requested", "message.completed", "status.changed"));
  EXPECT_EQ(length, tooMuchToStore + std::string_view("Be brief").size());

  agent->then([](auto& stage) { stage.say("Hm"), stage.status("failed"); });
  EXPECT_EQ(turn.run(patience, task).error().text(), "the video runtime stopped before finishing this turn");
}

// What is shown of a call is cut and cleaned, and may look harmless.
TEST_F(AdapterDriverTest, RulesJudgeTheCallItself) {
  task.run.mode = RunMode::simple;
  task.run.workspace = task.folder.string();
  auto paths = [](std::string_view list) { return std::map<std::string, json::Raw>{{"paths", {std::string(list)}}}; };
  const std::pair<runtime::AskedCall, std::string> cases[] = {
      {{"Write", paths(R"(["a.txt"])")}, "allow"},
      {{"Write", paths(R"(["a.txt", "/home/me/.bashrc"])")}, "ask"},
      {{"Write", paths("[]")}, "ask"},
      {{"Read", {{"file_path", {R"("/home/me/.ssh/id_rsa")"}}}}, "ask"},
      {{"Bash", {{"command", {R"("npm test")"}}}}, "allow"},
      {{"Bash", {{"command", {R"("npm test")"}}, {"cwd", {R"("/home/me/app")"}}}}, "ask"},
      {{"Bash", {{"command", {R"j("npm test; password=\"$(git push)\"")j"}}}}, "deny"},
  };
  for (const auto& [call, verdict] : cases) {
    agent->then([call = call](auto& stage) {
      stage.tell("approval.requested",
                 {.approval = runtime::ApprovalEvent{
                      .requestID = "a", .action = "file change", .command = "npm test", .call = call}});
      stage.answers.pop(stage.life);
      stage.say("Done");
      stage.status("completed");
    });
    auto before = agent->told().size();
    std::jthread working([&] { fakes::need(turn.run(patience, task)); });
    while (!broker.isAsking(task.run.id) && agent->told().size() < before + 2) std::this_thread::yield();
    bool asks = broker.cancelGen(task.run.id) > 0;
    working.join();
    EXPECT_EQ(asks ? "ask" : agent->told().back().substr(0, verdict.size()), verdict)
        << call.tool << json::encode(call.input);
  }
}

// What lies in the folder is committed next.
TEST_F(AdapterDriverTest, AStoppedTurnIsOverWhenItsAgentHasLeft) {
  agent->deaf = true;
  for (bool leaves : {true, false}) {
    const Context wanted, ended;
    std::atomic<bool> hasLeft = false;
    agent->then([&, leaves](auto& stage) {
      wanted.cancel();
      (void)stage.life.awaitEnd(patience);
      (void)ended.awaitEnd(leaves ? patience.within(50ms) : patience);
      hasLeft = true;
    });
    AdapterDriver turn(*bridge, store, adapters, broker, {.stop = 10ms, .leave = leaves ? 60s : 10ms});
    auto error = turn.run(wanted, task).error();
    EXPECT_EQ(error.is(stillWorks), !leaves) << error.text();
    EXPECT_EQ(hasLeft, leaves);
    ended.cancel();
    while (!hasLeft) std::this_thread::yield();
  }
}

TEST_F(AdapterDriverTest, SessionsLearnWhatNoStreamTells) {
  auto tell = [&](const std::string& session, const std::string& text) {
    appendCodeAgentRuntimeEvent(*bridge, store, session, at.segmentID, "plan.updated", {.summary = text});
  };
  tell(at.sessionID, "First the talk");
  tell(" ", "for nobody");
  tell("unknown", "for nobody");
  tell(at.sessionID, "");
  auto events = fakes::need(store.readEvents(patience, at.account, at.sessionID, 0, 10, 1 << 20));
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].data.summary, "First the talk");
}

}  // namespace
}  // namespace pelora::agents

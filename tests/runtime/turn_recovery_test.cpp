#include <thread>

#include "turns_daemon.h"

namespace pelora::runtime {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr auto goOn =
    "resume thread-1: The previous run was interrupted. Check what is already done and finish the request without "
    "repeating it. A tool call that was aborted or interrupted has not been refused: make it again if it is still "
    "needed.";

class TurnRecoveryTest : public testing::Test {
 protected:
  std::unique_ptr<TurnsDaemon> start() const {
    return std::make_unique<TurnsDaemon>(folder.path(), cloud.apiBase(), agent);
  }
  static std::vector<std::string> take(const TurnsDaemon& daemon, const std::string& session) {
    return linesOf(daemon.ask("POST", session + "/turn", R"({"requestId":"r1","input":"hello"})").body);
  }

  static void sayHalf(Stage& stage) {
    stage.say("half");
    stage.answers.pop(stage.life);
  }
  static void awaitEvents(const TurnsDaemon& daemon, const std::string& session, std::size_t count) {
    auto last = fmt::format("\"lastSequence\":{},", count);
    while (daemon.ask("GET", session).body.find(last) == std::string::npos) std::this_thread::yield();
  }

  // The session of a turn that had said half when its bridge ended.
  std::string cutOff(fakes::ScriptedAdapter::Script script = sayHalf) const {
    agent->then(std::move(script));
    auto daemon = start();
    auto session = daemon->admit();
    std::jthread turn([&] { take(*daemon, session); });
    awaitEvents(*daemon, session, 2);
    daemon->end();
    turn.join();
    return session;
  }

  fakes::Cloud cloud;
  fakes::Folder folder;
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>();
};

TEST_F(TurnRecoveryTest, AnInterruptedTurnGoesOnOnce) {
  agent->then(sayHalf).then(sayHalf);
  auto daemon = start();
  auto session = daemon->admit();
  std::jthread turn([&] { take(*daemon, session); });
  for (std::size_t bridge = 1; bridge <= 2; ++bridge) {
    awaitEvents(*daemon, session, 2 * bridge);
    daemon->end();
    if (turn.joinable()) turn.join();
    daemon = start();
    daemon->startLoops();
  }
  EXPECT_THAT(take(*daemon, session),
              ElementsAre("message.completed assistant half", StartsWith("progress.updated Pelora was restarted"),
                          "message.completed assistant half", StartsWith("error bridge_restarted"),
                          "status.changed interrupted", "done interrupted"));
  EXPECT_THAT(agent->told(), ElementsAre("start: hello", goOn));
}

TEST_F(TurnRecoveryTest, NobodyIsToldThatAModelWithoutMemoryGoesOn) {
  agent->nativeSessionRef = "";
  auto session = cutOff();
  auto daemon = start();
  daemon->startLoops();
  EXPECT_THAT(take(*daemon, session),
              ElementsAre("message.completed assistant half", StartsWith("error bridge_restarted"),
                          "status.changed interrupted", "done interrupted"));
}

TEST_F(TurnRecoveryTest, LaterTurnsKnowWhatThereIsOfAnAnswerThatWasCutOff) {
  for (const auto* rest : {"", "Assistant: Hello\n\n"}) {  // an agent with a memory goes on
    agent->nativeSessionRef = *rest ? "thread-1" : "";
    agent->forgetful = false;
    auto session = cutOff([](Stage& stage) {
      stage.tell("message.delta", {.text = "Once upon", .role = "assistant"});
      stage.answers.pop(stage.life);
    });
    auto daemon = start();
    daemon->startLoops();
    take(*daemon, session);
    bool isTold = agent->told().back().ends_with("from the sentence on that broke off:\n\nOnce upon");
    EXPECT_EQ(isTold, *rest != 0);
    agent->forgetful = true;
    daemon->ask("POST", session + "/turn", R"({"requestId":"r2","input":"Go on"})");
    auto known = fmt::format("User: hello\n\nAssistant: Once upon\n\n{}User: Go on", rest);
    EXPECT_THAT(agent->told().back(), testing::HasSubstr(known));
  }
}

TEST_F(TurnRecoveryTest, AMessageBehindARestartIsRefusedAtOnceOrTaken) {
  constexpr auto next = R"({"requestId":"r2","input":"and now?"})";
  auto session = cutOff();
  auto daemon = start();
  daemon->adapters.renew();  // they are being made, which takes longer than anybody waits
  daemon->startLoops();
  auto reply = daemon->ask("POST", session + "/turn", next);
  EXPECT_EQ(reply.status, 409);
  EXPECT_THAT(reply.body, testing::HasSubstr("answering the earlier message again"));
  daemon->end();

  agent->nativeSessionRef = "";  // nobody can go on
  session = cutOff();
  daemon = start();
  daemon->startLoops();
  EXPECT_EQ(linesOf(daemon->ask("POST", session + "/turn", next).body).back(), "done completed");
}

TEST_F(TurnRecoveryTest, NobodyGetsARequestTwice) {
  enum Stage { begun, bound, given, stopped };
  struct Case {
    std::string name;
    Stage stage;
    std::vector<EventEnvelope> events;
    std::string health, last;
    std::vector<std::string> told;
  };
  auto status = [](std::string status) {
    return EventEnvelope{.eventID = newUUID(), .kind = "status.changed", .data = {.status = std::move(status)}};
  };
  const EventEnvelope answer{.eventID = newUUID(), .kind = "message.completed", .data = {.text = "Hi"}};
  const EventEnvelope error{.eventID = newUUID(), .kind = "error", .data = {.message = "Oh no"}};
  const Case cases[] = {
      {"lost", begun, {}, "ready", "done interrupted", {}},
      {"not given", bound, {}, "ready", "done completed", {"start: hello"}},
      {"not given, and nobody there", bound, {}, "unavailable", "done interrupted", {}},
      {"perhaps given", given, {}, "ready", "done interrupted", {}},
      {"in work", given, {status("running")}, "ready", "done completed", {goOn}},
      {"stopped", stopped, {status("running")}, "ready", "done cancelled", {}},
      {"answered", given, {answer, status("completed")}, "ready", "done completed", {}},
      {"failed", given, {error, status("failed")}, "ready", "done failed", {}},
      {"idle for a moment", given, {status("completed")}, "ready", "done completed", {goOn}},
  };
  for (const auto& [name, stage, events, health, last, told] : cases) {
    SCOPED_TRACE(name);
    agent = std::make_shared<fakes::ScriptedAdapter>();
    auto daemon = start();
    auto session = daemon->admit();
    auto kept = need(daemon->store.session(Context(), accountOf(*daemon->bridge->config()), session.substr(1)));
    Admission at{accountOf(*daemon->bridge->config()), kept.id, kept.active().id, kept.logicalConversationID};
    ExecutionRequest request{.requestID = "r1",
                             .tenantID = 3,
                             .userID = 7,
                             .logicalConversationID = "c",
                             .segmentID = at.segmentID,
                             .providerInstanceID = "codex-desktop",
                             .runnerID = "r",
                             .profile = "chat",
                             .permissionPosture = "auto",
                             .input = "hello"};
    need(daemon->store.beginTurn(at, "r1", {}, stage >= bound ? &request : nullptr));
    if (stage >= given) {
      need(daemon->store.setNativeSessionRef(at, "thread-1"));
      need(daemon->store.markTurnEffectStarted(at, "r1"));
    }
    if (stage == stopped) need(daemon->store.markTurnStopped(at, "r1"));
    for (const auto& event : events) need(daemon->store.appendEvent(at, event));
    agent->instance.health.state = health;
    daemon = start();
    daemon->startLoops();
    EXPECT_EQ(take(*daemon, session).back(), last);
    EXPECT_EQ(agent->told(), told);
  }
}

TEST_F(TurnRecoveryTest, ATurnCanBeStoppedBeforeItsAgentIsThere) {
  auto session = cutOff();
  auto daemon = std::make_unique<TurnsDaemon>(folder.path(), cloud.apiBase(), agent, TurnRunner::Limits{});
  daemon->adapters.renew();  // they are being made
  fakes::Recorder stop;
  std::jthread impatient([&] { stop = daemon->ask("POST", session + "/stop"); });
  daemon->startLoops();
  impatient.join();
  EXPECT_EQ(stop.body, "{\"stopped\":true}\n");
  EXPECT_EQ(take(*daemon, session).back(), "done cancelled");
  EXPECT_EQ(agent->told().size(), 1u);
}

}  // namespace
}  // namespace pelora::runtime

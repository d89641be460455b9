#include <thread>

#include "turns_daemon.h"

namespace pelora::runtime {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr auto goOn =
    "resume thread-1: The previous run was interrupted. Check what is already done and finish the request without "
    "repeating it.";

class TurnRecoveryTest : public testing::Test {
 protected:
  std::unique_ptr<TurnsDaemon> start() const {
    return std::make_unique<TurnsDaemon>(folder.path(), cloud.apiBase(), agent);
  }
  static std::vector<std::string> take(const TurnsDaemon& daemon, const std::string& session) {
    return linesOf(daemon.ask("POST", session + "/turn", R"({"requestId":"r1","input":"hello"})").body);
  }

  fakes::Cloud cloud;
  fakes::Folder folder;
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>();
};

TEST_F(TurnRecoveryTest, AnInterruptedTurnGoesOnOnce) {
  auto work = [](Stage& stage) {
    stage.say("half");
    stage.answers.pop(stage.life);
  };
  agent->then(work).then(work);
  auto daemon = start();
  auto session = daemon->admit();
  std::jthread turn([&] { take(*daemon, session); });
  for (std::size_t bridge = 1; bridge <= 2; ++bridge) {
    agent->told(bridge);
    while (daemon->ask("GET", session).body.find(fmt::format("lastSequence\":{}", bridge + 1)) == std::string::npos) {
    }
    daemon->end();
    if (turn.joinable()) turn.join();
    daemon = start();
    daemon->startLoops();
  }
  EXPECT_THAT(take(*daemon, session),
              ElementsAre("message.completed assistant half", "message.completed assistant half",
                          StartsWith("error bridge_restarted"), "status.changed interrupted", "done interrupted"));
  EXPECT_THAT(agent->told(), ElementsAre("start: hello", goOn));
}

TEST_F(TurnRecoveryTest, NobodyGetsARequestTwice) {
  struct Case {
    std::string name;
    int stage;  // 0: begun, 1: with its request, 2: given to the agent, 3: who told its session
    std::string health, last;
    std::vector<std::string> told;
  };
  const Case cases[] = {
      {"lost", 0, "ready", "done interrupted", {}},
      {"not given", 1, "ready", "done completed", {"start: hello"}},
      {"not given, and nobody there", 1, "unavailable", "done interrupted", {}},
      {"perhaps given", 2, "ready", "done interrupted", {}},
      {"given", 3, "ready", "done completed", {goOn}},
  };
  for (const auto& [name, stage, health, last, told] : cases) {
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
    need(daemon->store.beginTurn(at, "r1"));
    if (stage >= 1) need(daemon->store.bindTurnExecutionRequest(at, "r1", request));
    if (stage >= 2) need(daemon->store.markTurnEffectStarted(at, "r1"));
    if (stage >= 3) need(daemon->store.setNativeSessionRef(at, "thread-1"));
    agent->instance.health.state = health;
    daemon = start();
    daemon->startLoops();
    EXPECT_EQ(take(*daemon, session).back(), last);
    EXPECT_EQ(agent->told(), told);
  }
}

TEST_F(TurnRecoveryTest, ATurnCanBeStoppedBeforeItsAgentIsThere) {
  agent->hangs = true;
  auto daemon = start();
  auto session = daemon->admit();
  std::jthread turn([&] { take(*daemon, session); });
  agent->told(1);
  daemon->end();  // while it starts
  turn.join();
  daemon = start();
  need(daemon->adapters.close());  // they are being made
  daemon->startLoops();
  while (daemon->ask("POST", session + "/stop").body != "{\"stopped\":true}\n") std::this_thread::yield();
  EXPECT_EQ(take(*daemon, session).back(), "done cancelled");
  EXPECT_EQ(agent->told().size(), 1u);
}

}  // namespace
}  // namespace pelora::runtime

#include "remote/loop/work_loop.h"

#include <gmock/gmock.h>

#include <future>

#include "fakes/call.h"
#include "remote/loop/scripted_phases.h"

namespace pelora::remote {
namespace {

class WorkLoopTest : public testing::Test, protected LoopService {
 protected:
  ~WorkLoopTest() override { bridge->tasks().stop(); }

  void begin() {
    for (const auto& loop : room.loops) fakes::need(bridge->tasks().start(loop.name, loop.work));
  }
  std::string call(const std::string& method, const std::string& body = {}) const {
    auto reply = fakes::call(room, method, "/local-loop/enabled", body);
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  }

  void signIn(std::uint64_t user) {
    fakes::need(bridge->configuration().update([&](Config& config) { config.userID = user; }));
  }

  ScriptedEngine engine;
  WorkLoop workLoop{*bridge, engine, {.claim = 1h}};
  const Room room = workLoop.room();
};

TEST_F(WorkLoopTest, IsSwitchedByItsRoute) {
  EXPECT_EQ(call("GET"), R"(200 {"enabled":false})");
  EXPECT_EQ(call("PUT", R"({"enabled":true})"), R"(200 {"enabled":true})");
  EXPECT_TRUE(bridge->config()->localLoopEnabled);
  EXPECT_EQ(call("GET"), R"(200 {"enabled":true})");
  EXPECT_EQ(call("POST", "{}"), R"(200 {"enabled":false})");
  EXPECT_THAT(call("PUT", R"({"enabled":"yes"})"), testing::StartsWith(R"(400 {"error":"invalid JSON: )"));
  EXPECT_EQ(call("DELETE"), R"(405 {"error":"GET or PUT only"})");
}

TEST_F(WorkLoopTest, IsOnOnlyForTheAccountThatSwitchedItOn) {
  call("PUT", R"({"enabled":true})");
  signIn(8);
  EXPECT_EQ(call("GET"), R"(200 {"enabled":false})");
  signIn(7);
  EXPECT_EQ(call("GET"), R"(200 {"enabled":true})");

  // While a claim is under way, user 8 switches it on in the place of user 7.
  cloud.replace("/code-agent/local-loop/claim", [this](auto& request, auto& reply) {
    signIn(8);
    call("PUT", R"({"enabled":true})");
    signIn(7);
    fakes::answers(200, R"({"Run":{"TenantID":3,"RunID":8,"Phase":"scope"}})")(request, reply);
  });
  begin();
  workLoop.accountChanged();
  EXPECT_EQ(told("8/event", 1).at(0)["State"], "blocked");
  EXPECT_EQ(told("claim").size(), 1u);
}

// As earlier versions have written it, or people.
TEST_F(WorkLoopTest, IsOnForWhoeverIsSignedInWhenItFindsOnlyTheSwitch) {
  auto write = [&](bool isOn) {
    fakes::need(bridge->configuration().update([&](Config& config) { config.localLoopEnabled = isOn; }));
  };
  write(true);
  (void)workLoop.room();  // as at the bridge's start
  signIn(8);
  EXPECT_EQ(call("GET"), R"(200 {"enabled":false})");

  write(false);
  (void)workLoop.room();
  write(true);
  begin();
  workLoop.accountChanged();
  EXPECT_EQ(told("claim", 1).size(), 1u);
  signIn(7);
  EXPECT_EQ(call("GET"), R"(200 {"enabled":false})");
}

TEST_F(WorkLoopTest, CarriesOutPhasesOfItsUserOneAtATime) {
  std::promise<void> finished;
  engine.scoping = [&](auto&, const CodeAgentLocalLoopRun& run) {
    EXPECT_EQ(run.account, bridge.account());
    call("PUT", R"({"enabled":true})");  // the next claim follows this phase
    if (run.runID == 9) finished.set_value();
    return LocalLoopScopeOutcome{.question = "Which?"};
  };
  answer("claim", 200, R"({"Run":{"TenantID":3,"RunID":8,"Phase":"scope"}})");
  answer("claim", 200, R"({"Run":{"TenantID":3,"RunID":9,"Phase":"scope"}})");
  answer("claim", 200, R"({"Run":{"TenantID":4,"RunID":10,"Phase":"scope"}})");
  begin();
  call("PUT", R"({"enabled":true})");
  finished.get_future().get();
  EXPECT_EQ(told("8/scope").size(), 1u);
  EXPECT_EQ(told("claim", 3).size(), 3u);
  call("PUT", R"({"enabled":true})");
  EXPECT_EQ(told("claim", 4).size(), 4u);
  EXPECT_TRUE(told("10/event").empty());
}

TEST_F(WorkLoopTest, GivesBackWhatAClaimBringsAfterTheSwitch) {
  cloud.replace("/code-agent/local-loop/claim", [this](auto& request, auto& reply) {
    call("PUT", R"({"enabled":false})");
    fakes::answers(200, R"({"Run":{"TenantID":3,"RunID":8,"Phase":"scope"}})")(request, reply);
  });
  begin();
  call("PUT", R"({"enabled":true})");
  auto events = told("8/event", 1);
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0]["State"], "blocked");
  EXPECT_EQ(events[0]["Transient"], true);
}

TEST_F(WorkLoopTest, AnswersAnInspectionAndWaitsAsLongAsItIsTold) {
  answer("claim", 200,
         R"({"Inspection":{"TenantID":3,"RunID":8,"CheckpointID":6,"RequestToken":"t"},)"
         R"("Run":{"TenantID":3,"RunID":9,"Phase":"scope"},"RetryAfterSeconds":9223372036854775807})");
  begin();
  call("PUT", R"({"enabled":true})");
  EXPECT_EQ(told("8/event", 1).at(0), json::Value::parse(R"({"InspectionCheckpointID":6,"InspectionToken":"t"})"));
  call("PUT", R"({"enabled":true})");
  EXPECT_EQ(told("claim", 1).size(), 1u);
  // Only another account needn't wait.
  signIn(8);
  call("PUT", R"({"enabled":true})");
  EXPECT_GE(told("claim", 2).size(), 2u);
  EXPECT_TRUE(told("9/event").empty());
}

}  // namespace
}  // namespace pelora::remote

/*
 * Runs a relay against a fake cloud service and checks which of the queued commands it claims,
 * carries out and acknowledges. A test queues its commands and prepares the stored state first,
 * and then mostly starts the relay, which works in the background. Calls such as claims(n) or
 * acknowledgements(n) wait for the relay to get that far, and a later count shows that nothing
 * more came. The last tests call the relay's local HTTP room directly, to switch remote access and
 * to approve a pairing.
 */
#include "remote/host/relay.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/call.h"
#include "remote/relay_rooms.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::remote {
namespace {

class RelayTest : public testing::Test, public RelayRooms {
 protected:
  void start() { run(relay.room()); }
  fakes::Recorder call(const std::string& method, const std::string& path, const std::string& body = "",
                       const std::string& authorization = "Bearer access-token") {
    // Goes straight to the room's handler, so the local routes also answer in tests that never
    // call start().
    return fakes::call(relay.room(), method, path, body, {{"Authorization", authorization}}, machine.patience);
  }
  void switchAccess(bool enabled) {
    EXPECT_EQ(call("POST", "/remote-host/access", fmt::format(R"({{"enabled":{}}})", enabled)).status, 200);
  }
};

TEST_F(RelayTest, TellsWhatThisMachineCanDo) {
  fakes::need(bridge.configuration().update([](Config& config) {
    config.localLoopEnabled = true;
    config.remoteAccessEnabled = false;
    // The adapter's id is told as a capability, but its model name must not leave this machine.
    config.remoteLocalAdapters = {
        {R"({"id":"mine","kind":"ollama","base_url":"http://127.0.0.1:11434","model":"secret-name"})"}};
  }));
  start();
  // The second heartbeat is taken so that the relay has had time to claim something, if it did so
  // with access switched off.
  auto told = service.heartbeats(2).at(1);
  EXPECT_EQ(told["Capabilities"].dump(),
            R"(["automation:board-v1","harness:ollama","model:mine","desktop.local-loop.v1"])");
  EXPECT_EQ(told["Snapshot"]["Harnesses"].dump(), R"([{"ID":"ollama","Label":"ollama"}])");
  EXPECT_EQ(told["ProtocolVersion"], 1);
  EXPECT_THAT(told.dump(), Not(HasSubstr("secret-name")));
  EXPECT_EQ(service.claims(), 0u);
  // The running relay has to notice the switch without a new start.
  switchAccess(true);
  service.send("discard");
  EXPECT_EQ(service.acknowledgements(1).size(), 1u);
}

TEST_F(RelayTest, CarriesOutNothingThatIsntMeantForIt) {
  using Command = CommandEnvelope&;
  // These changes are passed as the fourth argument of send and made before signing, so the
  // signature fits and the relay must refuse the content itself: another version, tenant, owner or
  // host, an expiry that has passed, sequence 0, an action in the wrong case, or a payload that a
  // stop can't use.
  const RelayCloud::Change signedSo[] = {
      [](Command command) { command.version = 2; },
      [](Command command) { command.tenantID = 4; },
      [](Command command) { command.ownerUserID = 8; },
      [](Command command) { command.remoteHostID = 11; },
      [](Command command) { command.expiresAt = Time::now(); },
      [](Command command) { command.sequence = 0; },
      [](Command command) { command.action = "Stop"; },
      [](Command command) { command.payload.text = R"({"Operation":"all"})"; },
      [](Command command) { command.payload.text = "3"; },
      [](Command command) { command.payload.text = ""; },
  };
  // These come after signing. The first adds just one space and means the same JSON, yet it breaks
  // the signature, which covers the payload as text.
  const RelayCloud::Change changedLater[] = {
      [](Command command) { command.payload.text = R"({"Operation": "project"})"; },
      [](Command command) { command.sessionID = 6; },
      [](Command command) { command.signature = ""; },
  };
  const std::string stop = R"({"Operation":"project"})";
  for (const auto& change : signedSo) service.send("stop", stop, 5, change);
  for (const auto& change : changedLater) service.send("stop", stop, 5, {}, change);
  // The one command that counts comes last, so its acknowledgement shows that the 13 before it
  // didn't hold up the relay. Spaces around the operation are no reason to refuse it.
  auto good = service.send("stop", R"({"Operation" : " project "})");
  start();
  auto told = service.acknowledgements(1);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0]["CommandID"], good.commandID);
  EXPECT_EQ(told[0]["State"], "completed");
  EXPECT_EQ(told[0]["Result"].dump(),
            R"({"State":"cancelled","Summary":"The Project Code Agent run was already inactive."})");
}

TEST_F(RelayTest, CarriesOutEachCommandOnce) {
  // With 1 noted as done, the four commands below carry the sequences 1, 2, 2 and 4. The first is
  // old and the third repeats a number, which leaves the refresh and the last one.
  fakes::need(bridge.configuration().update([](Config& config) { config.remoteLastCommandSequence = 1; }));
  service.send("discard");
  auto refresh = service.send("host.capabilities.refresh");
  service.send("discard", "", 5, [](auto& command) { command.sequence = 2; });
  auto last = service.send("discard");
  start();
  auto told = service.acknowledgements(2);
  std::map<std::uint64_t, json::Value> byCommand;
  // Acknowledgements may come in either order, so they are looked up by command.
  for (auto& one : told) byCommand[one["CommandID"]] = one;
  ASSERT_EQ(byCommand.size(), 2u);
  EXPECT_EQ(byCommand[refresh.commandID]["Snapshot"]["Readiness"], "ready");
  EXPECT_TRUE(byCommand[refresh.commandID]["Result"].is_null());
  EXPECT_TRUE(byCommand.contains(last.commandID));
  // Three more rounds of claiming give a repeated command the chance to show up.
  service.claims(service.claims() + 3);
  EXPECT_EQ(service.acknowledgements().size(), 2u);
  while (lastSequence(*bridge.config(), RelayCloud::hostID) < 4 &&
         machine.patience.sleep(1ms)) {  // is noted after that
  }
  EXPECT_EQ(lastSequence(*bridge.config(), RelayCloud::hostID), 4u);
  EXPECT_EQ(lastSequence(*bridge.config(), 13), 0u);  // of another pairing
}

TEST_F(RelayTest, CarriesOutWhatAnEarlierProcessHadInHand) {
  auto command = service.send("discard");
  AcceptedCommands accepted(bridge.database());
  // Opened in the database but not finished, as when a process ends in the middle of its work.
  fakes::need(accepted.open(referenceOf(accountOf(*bridge.config()), command)));
  fakes::need(noteSequence(bridge, RelayCloud::hostID, 7));  // of a later one, which was answered
  // Its sequence is below the 7 noted above and it was never opened, so it counts as done. The
  // first command is just as old, but its open record brings it back.
  service.send("discard");
  start();
  EXPECT_EQ(service.acknowledgements(1).at(0)["CommandID"], command.commandID);
  service.claims(service.claims() + 3);
  EXPECT_EQ(service.acknowledgements().size(), 1u);
}

TEST_F(RelayTest, TakesCommandsBesideOneThatIsNestedDeep) {
  // 600 nested arrays are far more than a command needs. Such a payload must not spoil the claim
  // for the command beside it, and both get an acknowledgement.
  service.send("discard", std::string(600, '[') + std::string(600, ']'));
  service.send("discard");
  start();
  EXPECT_EQ(service.acknowledgements(2).size(), 2u);
}

// As a kill leaves it. Somebody waits for it, and the next heartbeat is far.
TEST_F(RelayTest, TellsAtOnceWhatAnEarlierProcessHasLeft) {
  auto killed = referenceOf(accountOf(*bridge.config()), service.send("assistant.complete"));
  // Its sequence is noted as done, so the event below can't come from carrying out the command
  // anew.
  fakes::need(noteSequence(bridge, RelayCloud::hostID, 1));
  fakes::need(AcceptedCommands(bridge.database()).accept({killed, "assistant", "", "the-event"}));
  // With an hour between heartbeats, an event that arrives within the test's patience was sent at
  // the start.
  Relay patient{host, launcher, gateway, runs, adapters, codexModels, models, builder, {.heartbeat = 1h}};
  run(patient.room());
  EXPECT_EQ(service.events(1).at(0)["EventID"], "the-event");
  // The local relay is destroyed at the end of this body, before the fixture's bridge. The tasks
  // that use it have to end first.
  bridge.tasks().stop();
}

TEST_F(RelayTest, CountsTheCommandsOfANewPairingAnew) {
  // Without a fresh count after the approval, the first commands of the new pairing would all be
  // below 50 and be dropped as old.
  fakes::need(bridge.configuration().update([](Config& config) { config.remoteLastCommandSequence = 50; }));
  service.setState("pending");
  EXPECT_EQ(call("POST", "/remote-host/approve", R"({"host_id":12})").status, 200);
  service.send("discard");
  start();
  EXPECT_EQ(service.acknowledgements(1).size(), 1u);
}

TEST_F(RelayTest, LeavesAloneWhatAClaimBringsAfterTheSwitch) {
  service.send("discard");
  // Access is switched off while the claim is under way, so the command still arrives but must not
  // be carried out.
  service.whileAsked = [this] { switchAccess(false); };
  start();
  EXPECT_EQ(service.claims(1), 1u);
  // Three more heartbeats show that the relay goes on running and had time to answer.
  service.heartbeats(service.heartbeats().size() + 3);
  EXPECT_TRUE(service.acknowledgements().empty());
}

TEST_F(RelayTest, AsksLessOftenWhileTheServiceRefuses) {
  Relay patient{
      host, launcher, gateway, runs, adapters, codexModels, models, builder, {.heartbeat = 1h, .claim = 10ms}};
  const std::string claiming = "/remote-desktop-host/12/command/claim";
  cloud.replace(claiming, fakes::answers(429));
  // Taken before the start, so the measured time can't be shorter than the four waits between five
  // calls: 20 + 40 + 50 + 50 = 160 ms.
  auto began = Clock::now();
  run(patient.room());
  EXPECT_GE(cloud.calls(claiming, 5).size(), 5u);
  EXPECT_GE(Clock::now() - began, 160ms);  // 20, 40 and twice 50
  bridge.tasks().stop();
}

TEST_F(RelayTest, TellsWhatItCantDo) {
  service.send("message", R"({"Content":"Go on"})");
  service.send("assistant.complete", R"({"User":"Hello","Feature":"chat","Harness":"cli:unknown"})", 6);
  start();
  std::vector<std::string> results;
  for (auto& told : service.acknowledgements(2)) {
    EXPECT_EQ(told["State"], "rejected");
    results.push_back(told["Result"].dump());
  }
  // The two commands belong to different sessions, and the order of their answers isn't fixed.
  // Each action has its own state and wording for a failure.
  EXPECT_THAT(results, testing::UnorderedElementsAre(
                           R"({"State":"failed","Summary":"The paired desktop rejected the assistant request."})",
                           R"({"State":"failed_recoverable",)"
                           R"("Summary":"The paired desktop could not continue the Project Code Agent run."})"));
}

TEST_F(RelayTest, AsksForNothingOnceThePairingIsOver) {
  start();
  service.claims(1);
  service.setState("revoked");
  // Four more calls after the change let the relay learn of it. Claims are counted only then,
  // since one may still have been under way.
  auto lists = cloud.calls("/remote-desktop-host/").size();
  cloud.calls("/remote-desktop-host/", lists + 4);
  auto claims = service.claims();
  service.send("discard");
  cloud.calls("/remote-desktop-host/", lists + 8);
  EXPECT_EQ(service.claims(), claims);
}

TEST_F(RelayTest, LetsOnlyTheShellChangeWhoMayComeIn) {
  for (auto* path : {"/remote-host/access", "/remote-host/approve"}) {
    // The scheme is compared with its case and the token to its last character, so a trailing
    // space is enough for a 401.
    for (auto* authorization : {"", "Bearer ", "bearer access-token", "Bearer access-token "}) {
      EXPECT_EQ(call("POST", path, "", authorization).status, 401) << path << authorization;
    }
    EXPECT_EQ(call("DELETE", path).status, 405);
  }
  EXPECT_EQ(call("POST", "/remote-host/access", "{").status, 400);
  switchAccess(false);
  EXPECT_EQ(call("GET", "/remote-host/access").body, "{\"enabled\":false}\n");
}

TEST_F(RelayTest, PairsThisMachineWhenTheUserHasConfirmedIt) {
  auto approve = [&](const std::string& body) {
    auto reply = call("POST", "/remote-host/approve", body);
    return fmt::format("{} {}", reply.status, reply.body);
  };
  service.setState("paired");
  switchAccess(false);
  // The switch is checked before the body is read: the broken JSON gets a 409 here, not a 400.
  EXPECT_THAT(approve("{"), HasSubstr("409 {\"error\":\"remote access is disabled"));
  switchAccess(true);
  EXPECT_THAT(approve("{}"), HasSubstr("400"));
  EXPECT_THAT(approve(R"({"host_id":11})"), HasSubstr("404"));
  // The host is known but already paired, and only a pending one can be approved.
  EXPECT_THAT(approve(R"({"host_id":12})"), HasSubstr("409"));
  service.setState("pending");
  EXPECT_EQ(approve(R"({"host_id":12})"), "200 {\"approved\":true,\"host_id\":12}\n");
  EXPECT_EQ(service.state(), "paired");
  // A failure of the cloud service is passed on as 502, to tell it from an error of this machine.
  cloud.replace("/remote-desktop-host/", fakes::answers(500));
  EXPECT_THAT(approve(R"({"host_id":12})"), HasSubstr("502"));
}

}  // namespace
}  // namespace pelora::remote

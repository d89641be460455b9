#include "remote/host/command_starts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/queue.h"
#include "remote/paired_machine.h"

using testing::ElementsAre;

namespace pelora::remote {
namespace {

// Commands whose work is done by the test.
class CommandStartsTest : public testing::Test, public PairedMachine {
 protected:
  ~CommandStartsTest() override { bridge.tasks().stop(); }

  CommandStarts::Start startOf(const CommandEnvelope& command) {
    return {.command = referenceOf(account, command),
            .operation = "project",
            .prepare = [this](const Context&) { return work(); },
            .refusal = {.state = "failed"}};
  }
  PreparedWork work() {
    return {.accepted = {.bridgeRunID = "run-1", .state = "running"},
            .begin = [this] { note("begun"); },
            .takeBack = [this] { note("taken back"); }};
  }
  void note(const std::string& what) { (void)happened.push(Context(), what); }
  bool stop(const CommandStarts::Start& start) {
    bool wasToBegin = starts.cancel(start.command, "project");
    await(start);
    return wasToBegin;
  }
  void await(const CommandStarts::Start& start) {
    while (starts.isInProgress(start.command) && machine.patience.sleep(1ms)) {
    }
  }
  std::string next() { return happened.pop(machine.patience).value_or("nothing"); }
  std::vector<AcceptedCommand> unended() { return fakes::need(accepted.unreported(Context(), account)); }

  const Account account = accountOf(*bridge.config());
  Queue<std::string> happened{9};
  AcceptedCommands accepted{bridge.database()};
  CommandStarts starts{host, accepted};
};

const std::string acknowledging = "/remote-desktop-host/12/command/ack";

TEST_F(CommandStartsTest, BeginWhatTheServiceKnowsToBeAccepted) {
  std::atomic<int> calls = 0;
  cloud.replace(acknowledging, [&](auto& request, auto& reply) {
    if (++calls < 3) return fakes::answers(503)(request, reply);
    note("acknowledged");
    http::writeJSONText(reply, 200, "{}");
  });
  auto start = startOf(service.send("message"));
  fakes::need(starts.begin(start));
  EXPECT_EQ(next(), "acknowledged");
  EXPECT_EQ(next(), "begun");
  // Whatever happens now, it isn't begun again, and its end will be told.
  EXPECT_EQ(accepted.isOpen(start.command), false);
  ASSERT_EQ(unended().size(), 1u);
  EXPECT_EQ(unended()[0].runID, "run-1");
  EXPECT_EQ(unended()[0].command.digest, start.command.digest);
  auto told = cloud.calls(acknowledging);
  EXPECT_EQ(told[0].body, told[2].body);
}

TEST_F(CommandStartsTest, TakeBackWhatTheServiceDoesntAccept) {
  cloud.replace(acknowledging, fakes::answers(409));
  fakes::need(starts.begin(startOf(service.send("message"))));
  EXPECT_EQ(next(), "taken back");
  EXPECT_EQ(unended().size(), 1u);  // an earlier answer may have arrived
}

TEST_F(CommandStartsTest, RefuseWhatCantBePrepared) {
  auto start = startOf(service.send("message"));
  start.prepare = [](const Context&) -> Result<PreparedWork> { return fail("no such run"); };
  fakes::need(starts.begin(start));
  auto told = service.acknowledgements(1).at(0);
  EXPECT_EQ(told["State"], "rejected");
  EXPECT_EQ(told["Result"].dump(), R"({"State":"failed"})");
  EXPECT_TRUE(unended().empty());

  start = startOf(service.send("message"));
  start.prepare = [](const Context&) -> Result<PreparedWork> { return fail(retryLater, "taken"); };
  fakes::need(starts.begin(start));
  (void)stop(start);  // it may be over already
  EXPECT_EQ(service.acknowledgements().size(), 1u);
}

// Later commands may have been answered meanwhile, so that the number alone would make it an old one.
TEST_F(CommandStartsTest, ComeAgainUntilTheyAreAnswered) {
  auto refused = startOf(service.send("message")), left = startOf(service.send("message", "", 6));
  refused.prepare = [this, command = refused.command](const Context&) -> Result<PreparedWork> {
    note(accepted.isOpen(command) == true ? "refused" : "lost");
    return fail("no such run");
  };
  left.prepare = [this](const Context&) -> Result<PreparedWork> {
    note("left alone");
    return fail(retryLater, "taken");
  };
  for (const auto& start : {refused, left}) {
    fakes::need(starts.begin(start));
    EXPECT_NE(next(), "lost");
    await(start);
  }
  EXPECT_EQ(accepted.isOpen(refused.command), std::nullopt);
  EXPECT_EQ(accepted.isOpen(left.command), true);
  auto another = left.command;
  another.digest = "another";
  EXPECT_EQ(accepted.isOpen(another), std::nullopt);

  left.prepare = [this](const Context& context) {
    note("preparing");
    (void)context.sleep(60s);
    return work();
  };
  fakes::need(starts.begin(left));
  EXPECT_EQ(next(), "preparing");
  bridge.tasks().stop();  // as for an update
  EXPECT_EQ(accepted.isOpen(left.command), true);
}

TEST_F(CommandStartsTest, DontBeginOnceTheUserHasSwitchedThatOff) {
  auto start = startOf(service.send("message"));
  start.prepare = [this](const Context&) {
    fakes::need(bridge.configuration().update([](Config& config) { config.remoteAccessEnabled = false; }));
    return work();
  };
  fakes::need(starts.begin(start));
  EXPECT_EQ(next(), "taken back");
  EXPECT_EQ(service.acknowledgements(1).at(0)["State"], "rejected");
}

TEST_F(CommandStartsTest, EndBeforeTheyHaveBegun) {
  auto first = startOf(service.send("message"));
  first.prepare = [this](const Context& context) {
    note("preparing");
    (void)context.sleep(60s);
    return work();
  };
  fakes::need(starts.begin(first));
  EXPECT_EQ(next(), "preparing");
  auto second = startOf(service.send("message")), other = startOf(service.send("message", "", 6));
  fakes::need(starts.begin(second));
  fakes::need(starts.begin(other));
  EXPECT_EQ(next(), "begun");  // another session waits for nobody
  await(other);
  EXPECT_TRUE(starts.isInProgress(second.command));

  EXPECT_TRUE(stop(first));
  EXPECT_EQ(next(), "taken back");
  EXPECT_EQ(next(), "taken back");
  await(second);
  std::vector<std::string> states;
  for (auto& told : service.acknowledgements(3)) states.push_back(told["State"]);
  EXPECT_THAT(states, ElementsAre("completed", "rejected", "rejected"));
  EXPECT_EQ(unended().size(), 1u);
}

TEST_F(CommandStartsTest, BeginAlsoWhenTheyAreStoppedWhileTheServiceIsTold) {
  Context working;
  auto start = startOf(service.send("message"));
  start.prepare = [&](const Context& context) {
    working = context;
    return work();
  };
  cloud.replace(acknowledging, [&](auto&, auto& reply) {
    note("acknowledged");
    (void)working.awaitEnd(machine.patience);
    http::writeJSONText(reply, 200, "{}");
  });
  fakes::need(starts.begin(start));
  EXPECT_EQ(next(), "acknowledged");
  EXPECT_TRUE(stop(start));
  EXPECT_EQ(next(), "begun");  // whoever stops it tells the service of its end then
  EXPECT_EQ(unended().size(), 1u);
  EXPECT_EQ(cloud.calls(acknowledging).size(), 1u);
}

}  // namespace
}  // namespace pelora::remote

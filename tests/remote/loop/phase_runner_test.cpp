/*
 * Drives executePhase through whole phases with a scripted engine and a fake service, and checks
 * what is told and handed in. A phase first tells that it begins, then lets the engine work,
 * renews its claim, pushes the result and promotes it. answer() queues replies for one kind of
 * call, used up in turn, and told() lists what was posted to a path. Posts add up over several
 * runs within a test, so the counts and indexes go on from one run to the next.
 */
#include "remote/loop/phase_runner.h"

#include <gmock/gmock.h>

#include "remote/loop/scripted_phases.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::remote {
namespace {

// Holds the scripted engine and the context in which phases run. Unless a test replaces it,
// building succeeds at once with a commit to push.
class PhaseReport : public testing::Test, protected LoopService {
 protected:
  PhaseReport() {
    engine.building = [](auto&, auto&) { return LocalLoopBuildOutcome{.headSHA = "c0ffee", .title = "Add it"}; };
  }

  // Runs one phase to its end on this thread, so everything has been told when it returns. The
  // short pause keeps retries quick, and the spaces in the branch name let a test see that they
  // are trimmed.
  void carryOut(std::string phase, PhaseTimes times = {.pause = 1ms}) {
    const LocalLoopClient service(*bridge, bridge.account());
    CodeAgentLocalLoopRun run{.tenantID = 3, .runID = 8, .kind = std::move(phase), .workBranch = " work "};
    run.reviewRound = 2;
    executePhase(life, service, engine, run, times);
  }
  json::Value lastEvent() { return told("8/event").back(); }

  const Context life;
  ScriptedEngine engine;
};

TEST_F(PhaseReport, TellsHowABuildGoesAndHandsItIn) {
  engine.building = [](auto&, const LocalLoopProgress& progress) {
    for (int number = 1; number <= 4; ++number) progress(number, fmt::format("Iteration {} of 5", number));
    return LocalLoopBuildOutcome{
        .headSHA = "c0ffee",
        .title = "Add it",
        .report = {.criteria = {{{"c1", "It adds", agents::CriterionStatus::met, ""},
                                 {"c2", "It works", agents::CriterionStatus::unmet, ""}}},
                   .gateFindings = std::vector<agents::ReviewFinding>(60, {agents::Severity::major, " leaks "}),
                   .checkOutcomes = {{4, false, " no tests "}}}};
  };
  carryOut("build");
  auto events = told("8/event");
  // One event for the beginning and one for each of the four iterations.
  ASSERT_EQ(events.size(), 5u);
  EXPECT_EQ(events[0]["State"], "building");
  EXPECT_THAT(events[0]["Status"].get<std::string>(), HasSubstr("Preparing the repository on "));
  EXPECT_EQ(events[4], json::Value::parse(R"({"Status":"Iteration 4 of 5","Iteration":4})"));
  // The budget isn't asked for at each iteration: four of them lead to two calls.
  EXPECT_EQ(cloud.calls("/code-agent/local-loop/8/budget").size(), 2u);
  auto promoted = told("8/promote").at(0);
  EXPECT_EQ(promoted["WorkBranch"], "work");
  EXPECT_EQ(promoted["HeadSHA"], "c0ffee");
  // Of the 60 findings just 50 are sent along, but FindingsOpen is counted before that cut, so the
  // service still learns of the whole number.
  EXPECT_EQ(promoted["GateFindings"].size(), 50u);
  EXPECT_EQ(promoted["FindingsOpen"], 61);
  EXPECT_EQ(promoted["CriteriaMet"], json::Value::parse(R"(["It adds"])"));
  EXPECT_EQ(promoted["CheckSkillOutcomes"][0]["Reason"], "no tests");
  // The engine is told of the result only after it was pushed and promoted.
  EXPECT_THAT(engine.done, ElementsAre("push c0ffee", "told c0ffee"));
}

TEST_F(PhaseReport, TellsWhyThereIsNothingToPush) {
  auto fails = [](const ErrorKind& kind) { return fail(kind, "no password=hunter22hunter"); };
  struct Case {
    std::string phase;
    Result<LocalLoopBuildOutcome> outcome;
    // Compared as a whole, so a Transient or Iteration that doesn't belong there fails the test as
    // well. An unavailable service and a cancelled run are transient, while a spent time budget is
    // blocked without that mark. Passwords are redacted before the text leaves this machine.
    std::string event;
  } const cases[] = {
      {"build", fails(errors::other), R"({"State":"failed","Detail":"no password=[redacted]"})"},
      {"review", fails(errors::unavailable),
       R"({"State":"blocked","Detail":"no password=[redacted]","Transient":true})"},
      {"build", LocalLoopBuildOutcome{.report = {.iterations = 2, .stopReason = agents::StopReason::timeLimit}},
       R"({"State":"blocked","Detail":"the wall-clock budget ran out after 2 iteration(s) with nothing to push",)"
       R"("Iteration":2})"},
      {"build", LocalLoopBuildOutcome{.report = {.stopReason = agents::StopReason::cancelled, .unanswered = "Done."}},
       R"({"State":"blocked","Detail":"this device stopped the run before it finished","Transient":true})"},
      {"build", LocalLoopBuildOutcome(),
       R"({"State":"failed","Detail":"the agent finished without committing any changes"})"},
      {"deploy", {}, R"({"State":"failed","Detail":"this device does not know the phase deploy"})"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.event);
    engine.building = [&](auto&, auto&) { return one.outcome; };
    carryOut(one.phase);
    EXPECT_EQ(lastEvent(), json::Value::parse(one.event));
  }
  // Without a commit nothing is pushed in any of these cases.
  EXPECT_TRUE(engine.done.empty());
}

TEST_F(PhaseReport, HandsInAQuestionOrAScope) {
  engine.scoping = [](auto&, auto&) {
    // A question goes before a scope: the spec and criteria beside it are not sent.
    return LocalLoopScopeOutcome{.question = " Which? ", .spec = "All", .criteria = {"It works"}};
  };
  answer("scope", 503);
  carryOut("scope");
  // The first post got the 503, so this is its repetition.
  EXPECT_EQ(told("8/scope").at(1), json::Value::parse(R"({"Question":"Which?"})"));
  engine.scoping = [](auto&, auto&) { return LocalLoopScopeOutcome{.spec = "All", .criteria = {"It works"}}; };
  answer("scope", 422, R"({"detail":"too long"})");
  carryOut("scope");
  // Two posts came from the run before, which makes this the first of the second run. A 422 is
  // final, and its detail is passed on in the last event.
  EXPECT_EQ(told("8/scope").at(2), json::Value::parse(R"({"Spec":"All","Criteria":["It works"]})"));
  EXPECT_EQ(lastEvent()["Detail"], "scope result could not be saved: HTTP 422: too long");
}

// Without that, hours of work would begin anew.
TEST_F(PhaseReport, BearsANetworkThatIsAwayAtTheEnd) {
  // Push, renewal and promotion each fail once in a way that may pass, and each is tried again.
  // The build itself isn't repeated.
  engine.pushes = {fail(errors::unavailable, "timed out")};
  answer("renew", 502);
  answer("promote", 503);
  carryOut("build");
  EXPECT_EQ(told("8/promote").size(), 2u);
  EXPECT_THAT(engine.done, ElementsAre("push c0ffee", "push c0ffee", "told c0ffee"));
}

TEST_F(PhaseReport, HandsInItsResultHoweverLongTheServiceWasAway) {
  for (int i = 0; i < 20; ++i) answer("renew", 502);
  // Twenty failed renewals would take long with the usual pause, so it is cut to a nanosecond.
  // However many there are, they must not turn into a failure of the phase.
  carryOut("build", {.pause = 1ns});
  EXPECT_EQ(told("8/promote").size(), 1u);
  EXPECT_FALSE(lastEvent().contains("Detail"));
}

TEST_F(PhaseReport, TellsThatAPushedResultWasRefused) {
  answer("promote", 409, R"({"detail":"no pull request"})");
  carryOut("build");
  // The commit is already on the branch, so the message names it for whoever has to go on from
  // there.
  EXPECT_EQ(lastEvent()["Detail"], "pushed work at c0ffee but the promote call failed: HTTP 409: no pull request");
  EXPECT_THAT(engine.done, ElementsAre("push c0ffee", "told c0ffee"));
}

// Another one may have the phase by now, or have finished it.
TEST_F(PhaseReport, LeavesAPhaseAloneThatThisMachineHasLost) {
  answer("renew", 409);
  carryOut("build");
  // Just the opening event: the build succeeded, but after the 409 nothing is pushed or told.
  EXPECT_EQ(told("8/event").size(), 1u);
  engine.building = [](auto&, auto&) { return fail("it broke"); };
  answer("renew", 404);
  carryOut("build");
  // One more opening event. The error of the build is kept back, as the phase is no longer this
  // machine's to fail.
  EXPECT_EQ(told("8/event").size(), 2u);

  engine.building = [this](auto&, auto&) {
    fakes::need(bridge->configuration().update([](Config& config) { config.userID = 8; }));
    return LocalLoopBuildOutcome{.headSHA = "c0ffee"};
  };
  // A retry would wait an hour here, so the test ends in time only if the change of user is taken
  // as final at once.
  carryOut("build", {.pause = 1h});
  EXPECT_TRUE(engine.done.empty());
  EXPECT_TRUE(told("8/promote").empty());
}

TEST_F(PhaseReport, EndsWhenTheServiceSaysSo) {
  // This answers the opening event, so the phase ends before the engine is asked.
  answer("event", 200, R"({"Cancelled":true})");
  carryOut("build");  // before it began
  EXPECT_EQ(told("8/event").size(), 1u);

  engine.building = [](const Context& context, const LocalLoopProgress& progress) -> Result<LocalLoopBuildOutcome> {
    progress(1, "Iteration 1 of 5");
    // The sleep ends early only when the context is cancelled, which the answer to a renewal has
    // to bring about.
    return fail(context.sleep(1min).error());
  };
  answer("renew", 200, R"({"Cancelled":true})");
  carryOut("build", {.renew = 1ms});
  // An end that the service asked for isn't reported back to it as a failure.
  EXPECT_FALSE(lastEvent().contains("Detail"));
  EXPECT_TRUE(engine.done.empty());
}

TEST_F(PhaseReport, AcknowledgesAStopOnceItsAgentHasEnded) {
  bool hasEnded = false;
  engine.building = [&](const Context& context, const LocalLoopProgress& progress) -> Result<LocalLoopBuildOutcome> {
    progress(1, "Iteration 1 of 5");
    auto slept = context.sleep(1min);
    // Two events so far, the opening and the progress that was answered with the stop. The
    // acknowledgement must not go out while the agent still works.
    hasEnded = told("8/event").size() == 2;
    return fail(slept.error());
  };
  answer("event", 200);
  answer("event", 200, R"({"StopCheckpointID":6})");
  // Meant for the acknowledgement, the third event. It is sent again, which makes four.
  answer("event", 503);
  carryOut("build");
  EXPECT_TRUE(hasEnded);
  EXPECT_EQ(told("8/event").size(), 4u);
  EXPECT_EQ(lastEvent()["StopCheckpointID"], 6);
  EXPECT_EQ(lastEvent()["StopAcknowledged"], true);
  // The engine is told of a pause, and nothing is pushed.
  EXPECT_THAT(engine.done, ElementsAre("paused"));
}

TEST_F(PhaseReport, TellsThatTheBridgeEndsBeforeThePhase) {
  engine.building = [this](auto&, auto&) {
    // The context of the whole phase ends here, yet the last event must still reach the service,
    // so it can't be sent under that context.
    life.cancel();
    return fail("context canceled");
  };
  carryOut("build");
  EXPECT_EQ(lastEvent(),
            json::Value::parse(R"({"State":"blocked","Transient":true,)"
                               R"("Detail":"this device stopped before the step finished: context canceled"})"));
}

}  // namespace
}  // namespace pelora::remote

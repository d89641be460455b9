#include "agents/builds/build_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/worktrees/staging.h"
#include "base/json_value.h"
#include "base/text.h"

namespace pelora::agents {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A build whose steps are played: by default everything succeeds at once.
class BuildLoopTest : public testing::Test {
 protected:
  // The report, as it is about the last commit.
  BuildReport run() {
    auto report =
        autonomousLoop(context, goal, deps, {[this](std::string frame) { note(frame); }, [](std::string_view) {}});
    report.keepOnlyFor("commit " + std::to_string(commits));
    return report;
  }

  void note(const std::string& frame) {
    frames.push_back(json::Value::parse(frame));
    auto type = frames.back()["type"].get<std::string>();
    types.push_back(type == "test" ? "test " + frames.back()["cmd"].get<std::string>() : type);
  }

  // "met" for all, for as long as `unmetRounds` have passed.
  Judgement judgement() {
    ++judged;
    auto status = judged > unmetRounds ? "met" : "unmet";
    return {.results = {{"c1", "it works", status, "seen"}}, .failure = couldJudge ? "" : "nobody"};
  }

  Context context;
  BuildGoal goal{.spec = "Make it work",
                 .criteria = {{"c1", "it works"}},
                 .buildCmd = "make",
                 .testCmd = "make test",
                 .maxIterations = 3,
                 .maxReviewRemediations = 2};
  std::vector<std::string> tasks, types;
  std::vector<json::Value> frames;
  int judged = 0, unmetRounds = 0, commits = 0;
  bool couldJudge = true, testsPass = true;
  AutoBuildDeps deps{.runAgent =
                         [this](auto&, const std::string& task) {
                           tasks.push_back(task);
                           ++commits;
                           return Result<>();
                         },
                     .runCmd =
                         [this](auto&, const std::string& command) {
                           return CommandOutcome{command, command + " says", command == "make" || testsPass};
                         },
                     .commit = [this](auto&) { return Result<std::string>("commit " + std::to_string(commits)); },
                     .diff = [this](auto&) { return Result<std::string>("diff " + std::to_string(commits)); },
                     .judge = [this](auto&&...) { return judgement(); }};
};

TEST_F(BuildLoopTest, GoesOnWithWhatIsMissingUntilAllIsMet) {
  unmetRounds = 1;
  auto report = run();
  EXPECT_EQ(report.iterations, 2);
  EXPECT_TRUE(report.testsPassed && report.buildPassed && !report.stopped);
  EXPECT_EQ(report.judgedCommit, "commit 2");
  EXPECT_THAT(types, ElementsAre("iteration", "test make", "test make test", "criterion", "iteration", "test make",
                                 "test make test", "criterion"));
  EXPECT_THAT(tasks.at(0), testing::Not(HasSubstr("This is iteration")));
  EXPECT_THAT(tasks.at(1), HasSubstr("This is iteration 2. Previous attempt did not fully pass.\n"
                                     "Still unmet:\n- it works (seen)\n\nLatest test output:\nBUILD COMMAND: make\n"));
  EXPECT_EQ(json::Value::parse(reportFrame(report))["gateFindings"], nullptr);
}

TEST_F(BuildLoopTest, EndsAtItsLimit) {
  testsPass = false;
  auto report = run();
  EXPECT_EQ(report.iterations, 3);
  EXPECT_FALSE(report.stopped || report.testsPassed);
  EXPECT_TRUE(report.buildPassed);
  EXPECT_EQ(report.testResult->output, "make test says");
}

TEST_F(BuildLoopTest, MendsWhatTheReviewFindsAsOftenAsItMay) {
  goal.maxIterations = 10;
  deps.review = [](auto&&...) { return ReviewResult{.findings = {{"major", "no test"}}, .reviewer = "openai"}; };
  deps.checks = [](auto&&...) { return std::vector<CheckSkillOutcome>{{.skillID = 4, .passed = true}}; };
  auto report = run();
  EXPECT_EQ(report.iterations, 3);
  EXPECT_EQ(report.reviewRemediations, 2);
  EXPECT_EQ(report.gateVerdict, "must-fix");
  EXPECT_EQ(report.checkOutcomes.size(), 1u);
  EXPECT_THAT(tasks.at(1), HasSubstr("INDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n- major: no test\nAddress every"));
}

TEST_F(BuildLoopTest, AReviewThatNobodyMadeSendsNobodyBack) {
  deps.review = [](auto&&...) { return ReviewResult{.skipped = true}; };
  EXPECT_EQ(run().iterations, 1);
}

TEST_F(BuildLoopTest, AJudgeThatCannotRunIsAskedTwice) {
  couldJudge = false;
  unmetRounds = 9;
  auto report = run();
  EXPECT_EQ(judged, 2);
  EXPECT_EQ(report.iterations, 1);
  EXPECT_EQ(report.criteria->at(0).status, "unmet");
  EXPECT_EQ(report.unfinished(), "\n- Nobody could judge whether the criteria are met (nobody)");

  testsPass = false;
  EXPECT_EQ(run().iterations, 3) << "the agent can mend what the tests have found";
}

// Cut off anywhere, it says so, and calls nothing met that nobody has looked at.
TEST_F(BuildLoopTest, IsStoppedAtAnyStep) {
  deps.review = [](auto&&...) { return ReviewResult{.verdict = "pass"}; };
  deps.checks = [](auto&&...) { return std::vector<CheckSkillOutcome>{{.skillID = 4, .passed = true}}; };
  const auto whole = deps;
  auto endIn = [this](auto step) {
    return [this, step](auto&&... arguments) {
      context.cancel();
      return step(std::forward<decltype(arguments)>(arguments)...);
    };
  };
  struct Case {
    std::string_view step;
    std::function<void()> arrange;
    bool isJudged;
  } const cases[] = {
      {"before it begins", [&] { context.cancel(); }, false},
      {"agent", [&] { deps.runAgent = endIn(whole.runAgent); }, false},
      {"commands", [&] { deps.runCmd = endIn(whole.runCmd); }, false},
      {"judge",
       [&] {
         deps.judge = endIn([](auto&&...) {
           return Judgement{.results = {{"c1", "it works", "unmet", "nobody"}}, .failure = "nobody"};
         });
       },
       true},
      {"review", [&] { deps.review = endIn(whole.review); }, true},
      {"checks", [&] { deps.checks = endIn(whole.checks); }, true},
  };
  for (const auto& [step, arrange, isJudged] : cases) {
    SCOPED_TRACE(step);
    context = Context();
    deps = whole;
    arrange();
    auto report = run();
    EXPECT_TRUE(report.stopped);
    EXPECT_EQ(report.stopReason, "cancelled");
    EXPECT_EQ(report.testsPassed, isJudged);
    EXPECT_EQ(report.criteria.has_value(), isJudged);
  }
}

TEST_F(BuildLoopTest, VerdictsOfAnEarlierCommitDoNotCount) {
  deps.review = [](auto&&...) { return ReviewResult(); };
  int turns = 0;
  deps.runAgent = [&](auto&, auto&) -> Result<> {
    ++commits;
    if (++turns == 2) return fail("out of credit");
    return {};
  };
  auto report = run();
  EXPECT_EQ(report.agentError, "out of credit");
  EXPECT_FALSE(report.testsPassed);
  EXPECT_EQ(report.criteria->at(0).status, "unmet");
  EXPECT_EQ(report.unfinished(), "\n- Nobody has tested and judged the last changes");
}

TEST_F(BuildLoopTest, AllCriteriaOfOneNameHaveToBeMet) {
  goal.maxIterations = 1;
  goal.criteria = {{"", "one"}, {"", "two"}};
  deps.review = [](auto&&...) -> ReviewResult { throw std::logic_error("not all is met"); };
  deps.judge = [](auto&&...) { return Judgement{.results = {{"", "one", "unmet", ""}, {"", "two", "met", ""}}}; };
  EXPECT_EQ(run().agentError, "");
}

TEST_F(BuildLoopTest, TheAgentHearsOfBothCommands) {
  unmetRounds = 9;
  deps.runCmd = [](auto&, const std::string& command) {
    if (command == "make") return CommandOutcome{command, "code.c:3: error: no such name\n", false};
    std::string output;
    for (int i = 0; i < 200; ++i) output += fmt::format("test {} ok\n", i);
    return CommandOutcome{command, output, true};
  };
  run();
  auto shown = tasks.at(1).substr(tasks.at(1).find("BUILD COMMAND"));
  EXPECT_THAT(shown, testing::AllOf(HasSubstr("no such name"), HasSubstr("TEST STATUS: PASSED"), HasSubstr("199 ok")));
  EXPECT_LE(text::split(shown, "\n").size(), 41u);
}

TEST_F(BuildLoopTest, TheAgentIsToldWhatItHasToBringToAnEnd) {
  auto commit = deps.commit;
  deps.commit = [&](auto& context) -> Result<std::string> {
    if (tasks.size() == 1) return fail(unfinished, "a rebase is under way");
    return commit(context);
  };
  EXPECT_EQ(run().criteria->at(0).status, "met");
  EXPECT_THAT(tasks.at(1), HasSubstr("COULD NOT BE COMMITTED:\na rebase is under way\n"));
  EXPECT_THAT(tasks.at(1), testing::Not(HasSubstr("STATUS")));

  tasks.clear();
  goal.maxIterations = 1;
  EXPECT_EQ(run().agentError, "snapshot build changes: a rebase is under way");
}

TEST_F(BuildLoopTest, WhatAStepThrowsIsReported) {
  deps.judge = [](auto&&...) -> Judgement { throw std::bad_alloc(); };
  auto report = run();
  EXPECT_NE(report.agentError, "");
  EXPECT_FALSE(report.testsPassed);
}

}  // namespace
}  // namespace pelora::agents

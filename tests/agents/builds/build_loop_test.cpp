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
using testing::Return;

class PlayedBuild : public AutoBuildDeps {
 public:
  MOCK_METHOD(void, beginIteration, (const BuildReport& soFar), (override));
  MOCK_METHOD(Result<>, runAgent, (const std::string& task), (override));
  MOCK_METHOD(Result<Snapshot>, snapshot, (), (override));
  MOCK_METHOD(std::optional<BuildCheckResult>, prepare, (), (override));
  MOCK_METHOD(BuildCheckResult, runCmd, (const std::string& command), (override));
  MOCK_METHOD(Judgement, judge, (std::string_view diff, std::string_view verification), (override));
  MOCK_METHOD(ReviewResult, review, (std::string_view diff, bool isTested), (override));
  MOCK_METHOD(std::vector<CheckSkillOutcome>, checks, (std::string_view diff, std::string_view verification),
              (override));
  MOCK_METHOD(void, emitFrame, (const std::string& json), (override));
};

class BuildLoopTest : public testing::Test {
 protected:
  BuildLoopTest() {
    wanted.build.spec = "Make it work";
    wanted.build.criteria = {{"c1", "it works"}};
    wanted.build.buildCmd = "make";
    wanted.build.testCmd = "make test";
    succeed();
  }

  // At once, in each step.
  void succeed() {
    ON_CALL(build, runAgent).WillByDefault([this](const std::string& task) {
      tasks.push_back(task);
      ++commits;
      return Result<>();
    });
    ON_CALL(build, snapshot).WillByDefault([this] { return Result<Snapshot>({lastCommit(), "diff"}); });
    ON_CALL(build, runCmd).WillByDefault([this](const std::string& command) {
      return BuildCheckResult{command, command + " says", command == "make" || testsPass};
    });
    ON_CALL(build, judge).WillByDefault([this](auto&&...) { return judgement(); });
    ON_CALL(build, review).WillByDefault(Return(ReviewResult{.verdict = ReviewVerdict::pass}));
    ON_CALL(build, checks).WillByDefault(Return(std::vector<CheckSkillOutcome>{{.skillID = 4, .passed = true}}));
    ON_CALL(build, emitFrame).WillByDefault([this](const std::string& frame) { note(frame); });
  }

  // The report, as it is about the last commit.
  BuildReport run() {
    auto report = autonomousLoop(context, wanted, caps, build);
    report.keepOnlyFor(lastCommit());
    return report;
  }

  std::string lastCommit() const { return "commit " + std::to_string(commits); }

  void note(const std::string& frame) {
    auto json = json::Value::parse(frame);
    auto type = json["type"].get<std::string>();
    types.push_back(type == "test" ? "test " + json["cmd"].get<std::string>() : type);
  }

  // "met" for all, for as long as `unmetRounds` have passed.
  Judgement judgement() {
    ++judged;
    auto status = judged > unmetRounds ? CriterionStatus::met : CriterionStatus::unmet;
    return {.results = {{"c1", "it works", status, "seen"}}, .failure = couldJudge ? "" : "nobody"};
  }

  Context context;
  RunRecord wanted;
  BuildCaps caps{.maxIterations = 3, .maxReviewRemediations = 2};
  std::vector<std::string> tasks, types;
  int judged = 0, unmetRounds = 0, commits = 0;
  bool couldJudge = true, testsPass = true;
  testing::NiceMock<PlayedBuild> build;
};

TEST_F(BuildLoopTest, GoesOnWithWhatIsMissingUntilAllIsMet) {
  unmetRounds = 1;
  auto report = run();
  EXPECT_EQ(report.iterations, 2);
  EXPECT_TRUE(report.testsPassed && report.buildPassed && !report.stopped);
  EXPECT_EQ(report.judgedCommit, "commit 2");
  EXPECT_THAT(types, ElementsAre("iteration", "test make", "test make test", "criterion", "iteration", "test make",
                                 "test make test", "criterion", "gate", "check"));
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

TEST_F(BuildLoopTest, EndsWhenTheAgentHasNothingLeftToDo) {
  unmetRounds = 9;
  caps.maxIterations = 9;
  ON_CALL(build, runAgent).WillByDefault([&](auto&) {
    if (tasks.size() < 2) ++commits;
    tasks.emplace_back();
    return Result<>();
  });
  ON_CALL(build, runCmd).WillByDefault([&](const std::string& command) {
    ++commits;  // it writes a report
    return BuildCheckResult{.command = command, .passed = true};
  });
  EXPECT_EQ(run().iterations, 4) << "it may have asked something, and decides by itself now";

  judged = 9;  // now all is met, but the agent doesn't mend what the review has found
  ON_CALL(build, review).WillByDefault(Return(ReviewResult{.findings = {{Severity::major, "no test"}}}));
  auto report = run();
  EXPECT_EQ(report.iterations, 3);
  EXPECT_EQ(report.reviewRemediations, 2);
  EXPECT_EQ(report.checkOutcomes.size(), 1u);
}

TEST_F(BuildLoopTest, MendsWhatTheReviewFindsAsOftenAsItMay) {
  caps.maxIterations = 10;
  ON_CALL(build, review)
      .WillByDefault(Return(ReviewResult{.findings = {{Severity::major, "no test"}}, .reviewer = "openai"}));
  auto report = run();
  EXPECT_EQ(report.iterations, 3);
  EXPECT_EQ(report.reviewRemediations, 2);
  EXPECT_EQ(report.gateVerdict, ReviewVerdict::mustFix);
  EXPECT_EQ(report.checkOutcomes.size(), 1u);
  EXPECT_THAT(tasks.at(1), HasSubstr("INDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n- major: no test\nAddress every"));
}

TEST_F(BuildLoopTest, AReviewThatNobodyMadeSendsNobodyBack) {
  ON_CALL(build, review).WillByDefault(Return(ReviewResult{.error = Error("nobody")}));
  EXPECT_EQ(run().iterations, 1);
}

TEST_F(BuildLoopTest, AJudgeThatCannotRunIsAskedTwice) {
  couldJudge = false;
  unmetRounds = 9;
  auto report = run();
  EXPECT_EQ(judged, 2);
  EXPECT_EQ(report.iterations, 1);
  EXPECT_FALSE(report.criteria->at(0).isMet());
  EXPECT_EQ(report.unfinished(), "\n- Nobody could judge whether the criteria are met (nobody)");

  testsPass = false;
  EXPECT_EQ(run().iterations, 3) << "the agent can mend what the tests have found";
}

// Cut off anywhere, it says so, and calls nothing met that nobody has looked at.
TEST_F(BuildLoopTest, IsStoppedAtAnyStep) {
  auto endWith = [this](auto result) {
    return [this, result](auto&&...) {
      context.cancel();
      return result;
    };
  };
  struct Case {
    std::string_view step;
    std::function<void()> arrange;
    bool isJudged;
  } const cases[] = {
      {"before it begins", [&] { context.cancel(); }, false},
      {"agent", [&] { ON_CALL(build, runAgent).WillByDefault(endWith(Result<>())); }, false},
      {"commands", [&] { ON_CALL(build, runCmd).WillByDefault(endWith(BuildCheckResult{"make"})); }, false},
      {"judge",
       [&] {
         const Judgement nobody{.results = {{"c1", "it works", CriterionStatus::unmet, "nobody"}}, .failure = "nobody"};
         ON_CALL(build, judge).WillByDefault(endWith(nobody));
       },
       true},
      {"review", [&] { ON_CALL(build, review).WillByDefault(endWith(ReviewResult{.verdict = ReviewVerdict::pass})); },
       true},
      {"checks", [&] { ON_CALL(build, checks).WillByDefault(endWith(std::vector<CheckSkillOutcome>())); }, true},
  };
  for (const auto& [step, arrange, isJudged] : cases) {
    SCOPED_TRACE(step);
    context = Context();
    succeed();
    arrange();
    auto report = run();
    EXPECT_TRUE(report.stopped);
    EXPECT_EQ(report.stopReason, StopReason::none) << "only the user's stop is final";
    EXPECT_EQ(report.testsPassed, isJudged);
    EXPECT_EQ(report.criteria.has_value(), isJudged);
    EXPECT_EQ(report.buildResult.has_value(), isJudged) << "what was cut off hasn't failed";
  }
}

TEST_F(BuildLoopTest, VerdictsOfAnEarlierCommitDoNotCount) {
  ON_CALL(build, review).WillByDefault(Return(ReviewResult()));
  ON_CALL(build, runAgent).WillByDefault([&](auto&) -> Result<> {
    if (++commits == 2) return fail("out of credit");
    return {};
  });
  auto report = run();
  EXPECT_EQ(report.agentError, "out of credit");
  EXPECT_FALSE(report.testsPassed);
  EXPECT_FALSE(report.criteria->at(0).isMet());
  EXPECT_EQ(report.unfinished(), "\n- Nobody has tested and judged the last changes");
}

TEST_F(BuildLoopTest, AllCriteriaOfOneNameHaveToBeMet) {
  caps.maxIterations = 1;
  wanted.build.criteria = {{"", "one"}, {"", "two"}};
  EXPECT_CALL(build, review).Times(0);
  ON_CALL(build, judge)
      .WillByDefault(Return(
          Judgement{.results = {{"", "one", CriterionStatus::unmet, ""}, {"", "two", CriterionStatus::met, ""}}}));
  run();
}

TEST_F(BuildLoopTest, TheAgentHearsOfBothCommands) {
  unmetRounds = 9;
  ON_CALL(build, runCmd).WillByDefault([](const std::string& command) {
    if (command == "make") return BuildCheckResult{command, "code.c:3: error: no such name\n", false};
    std::string output;
    for (int i = 0; i < 200; ++i) output += fmt::format("test {} ok\n", i);
    return BuildCheckResult{command, output, true};
  });
  run();
  auto shown = tasks.at(1).substr(tasks.at(1).find("BUILD COMMAND"));
  EXPECT_THAT(shown, testing::AllOf(HasSubstr("no such name"), HasSubstr("TEST STATUS: PASSED"), HasSubstr("199 ok")));
  EXPECT_LE(text::split(shown, "\n").size(), 41u);
}

TEST_F(BuildLoopTest, TheAgentHearsWhatCouldNotBeInstalled) {
  ON_CALL(build, prepare).WillByDefault(Return(BuildCheckResult{"npm install", "404: no-such-lib", false}));
  unmetRounds = 1;
  run();
  EXPECT_THAT(tasks.at(1),
              HasSubstr("INSTALL COMMAND: npm install\nINSTALL STATUS: FAILED\nINSTALL OUTPUT:\n404: no-"));
}

TEST_F(BuildLoopTest, IsNotDoneWhereItsPackagesCannotBeInstalled) {
  ON_CALL(build, prepare).WillByDefault(Return(BuildCheckResult{"npm install", "404: no-such-lib", false}));
  EXPECT_CALL(build, review).Times(0);
  auto report = run();
  EXPECT_EQ(report.iterations, 3);
  EXPECT_FALSE(report.buildPassed);
  EXPECT_EQ(report.unfinished(), "\n- `npm install` fails");

  wanted.build.buildCmd = "";
  EXPECT_CALL(build, prepare)
      .WillOnce(Return(BuildCheckResult{"npm install", "404: no-such-lib", false}))
      .WillRepeatedly(Return(BuildCheckResult{"npm install", "", true}));
  EXPECT_CALL(build, review);
  EXPECT_EQ(run().unfinished(), "") << "the agent has mended it";
}

TEST_F(BuildLoopTest, NobodyBelievesInTestsThatThereAreNot) {
  wanted.build.buildCmd = wanted.build.testCmd = "";
  EXPECT_CALL(build, judge("diff", std::string_view(noTests)));
  EXPECT_CALL(build, checks("diff", std::string_view(noTests)));
  run();
}

TEST_F(BuildLoopTest, TheAgentTestsWhereNobodyElseDoes) {
  wanted.build.testCmd = "";
  run();
  EXPECT_THAT(tasks.at(0), HasSubstr("do that yourself before you stop"));
}

TEST_F(BuildLoopTest, TestsThatAreNotFoundHaveNotPassed) {
  bool isBuilt = true;
  ON_CALL(build, runCmd).WillByDefault([&](const std::string& command) {
    bool builds = command == "make";
    return BuildCheckResult{command, builds ? "built" : "No tests were found!!!\n", !builds || isBuilt};
  });
  EXPECT_CALL(build, judge("diff", testing::StartsWith(noTests)));
  EXPECT_CALL(build, review("diff", false));
  auto report = run();
  EXPECT_FALSE(report.testResult);
  EXPECT_THAT(types, testing::Contains("warning"));

  isBuilt = false;
  EXPECT_CALL(build, judge).Times(testing::AtLeast(1));
  EXPECT_FALSE(run().testsPassed) << "they weren't built";
}

TEST_F(BuildLoopTest, ACommandThatNobodyHasNamedIsToldAsAGuess) {
  ON_CALL(build, runCmd).WillByDefault([](const std::string& command) {
    return BuildCheckResult{command, "Which database?", command != "make", true};
  });
  EXPECT_THAT(run().unfinished(), HasSubstr("- `make` fails (Pelora's guess: name another command"));
  EXPECT_THAT(tasks.at(1), HasSubstr("Nobody has named the command `make`"));
}

TEST_F(BuildLoopTest, TheAgentIsToldWhatItHasToBringToAnEnd) {
  ON_CALL(build, snapshot).WillByDefault([&]() -> Result<Snapshot> {
    if (tasks.size() == 1) return fail(unfinished, "a rebase is under way");
    return Snapshot{lastCommit(), "diff"};
  });
  EXPECT_TRUE(run().criteria->at(0).isMet());
  EXPECT_THAT(tasks.at(1), HasSubstr("COULD NOT BE COMMITTED:\na rebase is under way\n"));
  EXPECT_THAT(tasks.at(1), testing::Not(HasSubstr("STATUS")));

  tasks.clear();
  caps.maxIterations = 1;
  EXPECT_EQ(run().agentError, "snapshot build changes: a rebase is under way");
}

TEST_F(BuildLoopTest, WhatAStepThrowsIsReported) {
  ON_CALL(build, judge).WillByDefault(testing::Throw(std::bad_alloc()));
  auto report = run();
  EXPECT_NE(report.agentError, "");
  EXPECT_FALSE(report.testsPassed);
}

}  // namespace
}  // namespace pelora::agents

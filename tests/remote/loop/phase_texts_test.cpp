/*
 * Checks the texts made for people and agents around a phase: the prompt with which an agent
 * resumes interrupted work, and the summary of a build. Whole passages are compared, since the
 * order of the sections and their line breaks are part of the result.
 */
#include "remote/loop/phase_texts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace pelora::remote {
namespace {

TEST(PhaseTexts, TellAnAgentThatGoesOnWhereTheWorkStands) {
  const Continuation step{.checkpointID = 12,
                          .decision = "go on",
                          .liveProgressJSON = R"({"head":"a1"})",
                          .progressJSON = R"({"head":"a0"})",
                          .interruptedAction = "tests",
                          .nextAction = "fix",
                          .role = "build"};
  auto prompt = continuationPrompt(step);
  EXPECT_THAT(prompt, testing::StartsWith("\n\nResume the interrupted build step in its existing workspace."));
  // The saved progress and the one observed now stand apart, so the agent can see what has changed
  // since the checkpoint. An empty field keeps its label.
  EXPECT_THAT(prompt, testing::EndsWith("\nSaved checkpoint: 12\nProgress: {\"head\":\"a0\"}\n"
                                        "Interrupted action: tests\nNext action: fix\nUncertainty: \n"
                                        "User decision: go on\nCurrent observed state: {\"head\":\"a1\"}"));
}

// A build whose time was up has results of its last changes as little as one without commands.
TEST(PhaseTexts, SayThatNothingCanBeTestedOnlyWhereThatIsSo) {
  for (bool passed : {false, true}) {
    agents::BuildReport report{.testsPassed = passed, .buildPassed = passed};
    // Neither report lists a result. Only one that counts as passed had no commands to run, so
    // only there may the text say so.
    EXPECT_EQ(localLoopSummary("Login", report).find(agents::noTests) != std::string::npos, passed);
  }
}

TEST(PhaseTexts, SayWhyACommandHasFailed) {
  const agents::BuildReport report{.buildResult = {{"npm install", "/home/mara/web\n404: no-such-lib\n", false}},
                                   .testResult = {{"npm test", "4 passed", true}},
                                   .missing = "data.csv"};
  // Only the output of a failed command is quoted, so the "4 passed" doesn't appear. The path in
  // the home folder is replaced by "local path" before the text leaves this machine.
  EXPECT_THAT(localLoopSummary("Login", report),
              testing::EndsWith("- Build `npm install`: failed\n- Tests `npm test`: passed\n\n"
                                "## The end of `npm install`\n\n    local path\n    404: no-such-lib\n\n"
                                "## Missing on this device\n\n    data.csv\n"));
}

}  // namespace
}  // namespace pelora::remote

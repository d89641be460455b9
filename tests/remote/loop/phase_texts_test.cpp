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
  EXPECT_THAT(prompt, testing::EndsWith("\nSaved checkpoint: 12\nProgress: {\"head\":\"a0\"}\n"
                                        "Interrupted action: tests\nNext action: fix\nUncertainty: \n"
                                        "User decision: go on\nCurrent observed state: {\"head\":\"a1\"}"));
}

// A build whose time was up has results of its last changes as little as one without commands.
TEST(PhaseTexts, SayThatNothingCanBeTestedOnlyWhereThatIsSo) {
  for (bool passed : {false, true}) {
    agents::BuildReport report{.testsPassed = passed, .buildPassed = passed};
    EXPECT_EQ(localLoopSummary("Login", report).find(agents::noTests) != std::string::npos, passed);
  }
}

}  // namespace
}  // namespace pelora::remote

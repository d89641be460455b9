/*
 * Checks how a chat turn that brings no answer is explained, and how a watch reports on a running
 * agent and ends its turn. The watch writes status frames into a generation and the tests read
 * them from a subscriber. It ends the shared turn context after too much silence or too much work,
 * so the tests wait on that context and then ask the watch or the context for the cause.
 */
#include "agents/chat/turn_watch.h"

#include <gmock/gmock.h>

#include "agents/chat/chat_frames.h"
#include "fakes/patience.h"

using testing::ContainsRegex;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

TEST(ChatFrames, TellWhyThereIsNoAnswer) {
  // The deadline of the last one is the present moment, so it has run out before the first check.
  Context running, cancelled, late = Context().until(Clock::now());
  cancelled.cancel();
  EXPECT_THAT(chatRunOutcome(running, false, " \n"), HasSubstr("did not return a response"));
  EXPECT_EQ(chatRunOutcome(running, false, "Yes."), "");
  EXPECT_THAT(chatRunOutcome(late, false, "Yes"), HasSubstr("timed out"));
  EXPECT_EQ(chatRunOutcome(cancelled, false, ""), "");
  // The stall decides before the cancellation does: the same context without it gives no message
  // at all.
  EXPECT_THAT(chatRunOutcome(cancelled, true, ""), HasSubstr("stopped responding"));
  EXPECT_EQ(chatRunResult(late, false, true), "timed_out");
  EXPECT_EQ(chatRunResult(cancelled, true, true), "stalled");

  EXPECT_EQ(chatErrorDetail(" \n", Error("exit status 1")), "exit status 1");
  EXPECT_EQ(chatErrorDetail(" said\n", {}), "said");
  // The byte E2 opens a UTF-8 sequence of three bytes that is cut off here. It becomes U+FFFD, so
  // the frame stays valid JSON.
  EXPECT_EQ(chatErrorFrameDetailed("No.", "", "", "cut \xE2"),
            "event: error\ndata: {\"error\":\"No.\",\"code\":\"\",\"hint\":\"\",\"detail\":\"cut \uFFFD\"}\n\n");
}

class TurnWatchTest : public testing::Test {
 protected:
  const Context turn, patience = fakes::patience();
  Generation generation{"cli:codex", [] {}};
  // Subscribed before a test creates its watch, so the "Starting" frame is there to be read first.
  Generation::Subscriber frames = generation.subscribe().frames;
};

TEST_F(TurnWatchTest, TellsThatAnAgentIsWorking) {
  TurnWatch watch(turn, generation, " CODEX", [] { return false; }, {.between = 10ms});
  EXPECT_EQ(**frames->pop(patience), "event: status\ndata: {\"message\":\"Starting Codex...\"}\n\n");
  EXPECT_THAT(**frames->pop(patience), ContainsRegex(R"(\{"message":"Codex is working - [0-9]+ seconds elapsed"\})"));
}

TEST_F(TurnWatchTest, EndsAnAgentThatIsSilent) {
  TurnWatch watch(turn, generation, "codex", [] { return false; }, {.between = 10ms, .silence = 50ms});
  EXPECT_TRUE(turn.awaitEnd(patience));
  EXPECT_TRUE(watch.stalled());
}

TEST_F(TurnWatchTest, LetsOneWaitThatAsksTheUser) {
  std::atomic<bool> asks = true;
  TurnWatch watch(turn, generation, "claude", [&] { return asks.load(); }, {.between = 10ms, .silence = 100ms});
  // The wait lasts three times the permitted silence. False means that the wait ran out while the
  // turn went on.
  EXPECT_FALSE(turn.awaitEnd(Context().within(300ms)));
  (void)frames->pop(patience);
  EXPECT_THAT(**frames->pop(patience), HasSubstr("Claude is waiting for your answer"));
  asks = false;
  EXPECT_TRUE(turn.awaitEnd(patience));
}

TEST_F(TurnWatchTest, CountsOnlyTheTimeInWhichTheAgentItselfWorks) {
  std::atomic<bool> asks = true;  // until it is busy
  // With an hour of silence allowed, only the limit of 100ms on the whole work can end this turn.
  // The 300ms spent busy don't use it up; it runs on once the watch is no longer busy.
  TurnWatch watch(turn, generation, "claude", [&] { return asks.load(); },
                  {.between = 10ms, .silence = 1h, .whole = 100ms});
  watch.setBusy(true);
  asks = false;
  EXPECT_FALSE(turn.awaitEnd(Context().within(300ms)));
  watch.setBusy(false);
  EXPECT_TRUE(turn.awaitEnd(patience));
  EXPECT_TRUE(turn.cause().is(errors::timedOut));
  EXPECT_FALSE(watch.stalled());
}

}  // namespace
}  // namespace pelora::agents

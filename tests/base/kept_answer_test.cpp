/*
 * Checks a value that is asked for once, kept, and shared by those who want it. The fixture's
 * question counts itself in questions and then hangs in answers.pop until the test offers a
 * function, whose result or exception becomes the outcome. So a test decides when a question ends:
 * it starts one with get or renew, looks at the state while it hangs, and offers the answer when
 * it has seen enough.
 */
#include "base/kept_answer.h"

#include <gmock/gmock.h>

#include <atomic>

#include "base/queue.h"
#include "fakes/patience.h"

namespace pelora {
namespace {

// Somebody who answers as told, and only then.
struct Asked : testing::Test {
  using Answer = std::function<Result<std::string>()>;

  static Answer says(std::string text) {
    return [text] { return text; };
  }

  const Context patience = fakes::patience();
  std::atomic<int> questions = 0;
  Queue<Answer> answers{10};
  // Stands last, so it is destroyed first, while the counter and the queue that its question uses
  // still exist.
  KeptAnswer<std::string> kept{patience, "question", [this](const Context& context) -> Result<std::string> {
                                 ++questions;
                                 auto answer = answers.pop(context);
                                 return answer ? (*answer)() : fail(context.cause());
                               }};
};

TEST_F(Asked, OnceForAllWhoWantToKnow) {
  // The caller's 1 ms runs out before anything is offered, but the question goes on, and the
  // callers below join it: the count stays 1.
  EXPECT_EQ(kept.get(patience.within(1ms), 0s), std::nullopt);
  EXPECT_TRUE(kept.isAsked());
  Tasks callers;
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(callers.start("caller", [&](const Context&) { EXPECT_EQ(kept.get(patience, 1h), "one"); }));
  }
  answers.offer(says("one"));
  EXPECT_EQ(kept.get(patience, 1h), "one");
  callers.finish(patience);
  EXPECT_EQ(kept.get(patience, 1h), "one");
  EXPECT_EQ(questions, 1);

  auto second = kept.renew();
  EXPECT_FALSE(second.isSet());
  EXPECT_EQ(kept.last(), "one");
  // While the second question hangs, last() still gives the old answer, but not to somebody who
  // accepts an age of 0s.
  EXPECT_EQ(kept.last(0s), std::nullopt);
  answers.offer(says("two"));
  EXPECT_TRUE(second.await(patience));
  EXPECT_EQ(kept.last(), "two");
  EXPECT_EQ(questions, 2);
}

TEST_F(Asked, InVainLeavesTheLastAnswer) {
  answers.offer(says("one"));
  EXPECT_EQ(kept.get(patience, 0s), "one");
  const Answer failures[] = {[] { return fail("no answer"); },
                             []() -> Result<std::string> { throw std::runtime_error("broken"); }};
  testing::internal::CaptureStderr();
  for (const auto& failure : failures) {
    answers.offer(failure);
    EXPECT_EQ(kept.get(patience, 0s), "one");
    // Even a failed attempt counts as asked. A new question would hang on the empty queue, and the
    // event would not be set.
    EXPECT_TRUE(kept.renew(1h).isSet()) << "it was asked a moment ago";
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "question failed: broken\n");
  answers.offer(says("two"));
  EXPECT_EQ(kept.get(patience, 0s), "two");
}

TEST_F(Asked, AnewAfterTheAnswerWasForgotten) {
  auto first = kept.renew();
  Tasks callers;
  ASSERT_TRUE(callers.start("caller", [&](const Context&) { EXPECT_EQ(kept.get(patience, 1h), "two"); }));
  while (questions == 0) ASSERT_TRUE(patience.sleep(1ms));
  // Releases those who wait for the first question's event, while the caller inside get stays and
  // receives the second question's answer.
  kept.forget();
  EXPECT_TRUE(first.isSet());
  auto second = kept.renew(1h);
  while (questions == 1) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_EQ(kept.last(), std::nullopt);
  // There is one answer for two questions, so the first must have stopped waiting in pop, or it
  // could take what the second needs.
  answers.offer(says("two"));
  EXPECT_TRUE(second.await(patience));
  EXPECT_EQ(kept.last(), "two");
}

// Whoever forgets may come when the answer has come, but not yet reached those who wait for it.
TEST_F(Asked, AnswersAlsoWhileOthersForget) {
  KeptAnswer<int> quick(patience, "question", [](const Context&) { return Result<int>(1); });
  Tasks others;
  ASSERT_TRUE(others.start("forget", [&](const Context& context) {
    while (context.sleep(100us)) quick.forget();
  }));
  // An age of 0s asks anew in each round, which gives forget many chances to fall between an
  // answer and its reader.
  for (int i = 0; i < 100; ++i) ASSERT_EQ(quick.get(patience, 0s), 1) << i;
}

TEST_F(Asked, TellsWhetherItIsWorthWaiting) {
  EXPECT_EQ(kept.takes(), 0s);
  // takes() grows while the question still hangs, and the answer is held back until it shows 5 ms.
  auto question = kept.renew();
  while (kept.takes() < 5ms) ASSERT_TRUE(patience.sleep(1ms));
  answers.offer(says("late"));
  EXPECT_TRUE(question.await(patience));
  EXPECT_GE(kept.takes(), 5ms);
}

}  // namespace
}  // namespace pelora

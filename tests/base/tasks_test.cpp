/*
 * Checks tasks that run beside their starter: stop ends their contexts and waits for them, finish
 * just waits, and a task that throws or gets no thread leaves the others alone.
 */
#include "base/tasks.h"

#include <gmock/gmock.h>

#include <atomic>

#include "fakes/patience.h"
#include "fakes/threads.h"

using testing::HasSubstr;

namespace pelora {
namespace {

TEST(Tasks, StopEndsAndAwaitsEveryTask) {
  std::atomic<int> ended = 0;
  auto sleep = [&](const Context& context) {
    (void)context.sleep(1h);
    ++ended;
  };
  Tasks tasks;
  for (int i = 0; i < 20; ++i) ASSERT_TRUE(tasks.start("sleeper", sleep));
  // finish doesn't end the sleepers, so its own limit of 1 ms does.
  EXPECT_FALSE(tasks.finish(Context().within(1ms)));
  tasks.stop();
  // Read without further waiting: 20 shows that stop returned after the last task.
  EXPECT_EQ(ended, 20);
  EXPECT_TRUE(tasks.start("too late", sleep).error().is(errors::closed));
  EXPECT_EQ(ended, 20);
}

TEST(Tasks, AFailureEndsOneTaskAlone) {
  Tasks tasks;
  std::atomic<int> done = 0;
  testing::internal::CaptureStderr();
  ASSERT_TRUE(tasks.start("reader", [](const Context&) { throw std::runtime_error("unexpected: 's3cret'"); }));
  fakes::outOfThreads = true;
  auto refused = tasks.start("writer", [&](const Context&) { ++done; });
  fakes::outOfThreads = false;
  ASSERT_TRUE(tasks.start("other", [&](const Context&) { ++done; }));
  EXPECT_TRUE(tasks.finish(fakes::patience()));
  // The quoted part of the exception's text is left out of the log.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "reader failed: unexpected: \n");
  EXPECT_THAT(refused.error().text(), HasSubstr("no thread left for writer"));
  EXPECT_EQ(done, 1);
}

}  // namespace
}  // namespace pelora

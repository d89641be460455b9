/*
 * Exercises contexts, the blocking waits that take them, bounded queues and keyed locks. A context
 * can end by its own cancel, through its parent, through a second context or at a deadline, and
 * the cause that came first is the one that stays. The races are run in many short rounds with
 * nothing to order the threads, so that their steps can interleave differently from round to
 * round. Where a wait is not released as it should be, a test hangs in join() instead of reporting
 * a failure.
 */
#include "base/context.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>

#include "base/keyed_locks.h"

namespace pelora {
namespace {

TEST(Context, EndsWithItsParentAndKeepsTheFirstCause) {
  Context parent;
  auto child = parent.child().within(1h);
  auto detached = child.detached();
  parent.cancel(Error("told to stop"));
  // The child has already ended through its parent, so this later cause must not replace the
  // first.
  child.cancel(Error("too late"));
  EXPECT_TRUE(child.ended());
  EXPECT_EQ(child.cause().text(), "told to stop");
  EXPECT_FALSE(detached.ended());
}

TEST(Context, EndsWithEitherOfTwo) {
  Context first, second;
  // `both` is asked for its cause before `first` is cancelled, `other` only afterwards. That shows
  // the cause is settled when `second` ends, not when somebody first asks for it.
  auto both = first.endingWith(second), other = first.endingWith(second);
  second.cancel(Error("told to stop"));
  EXPECT_FALSE(first.ended());
  EXPECT_EQ(both.cause().text(), "told to stop");
  first.cancel(Error("too late"));
  EXPECT_EQ(other.cause().text(), "told to stop");
  EXPECT_TRUE(Context().endingWith(Context().within(1ms)).sleep(1h).error().is(errors::timedOut));
}

TEST(Context, MayGoWhileBothOfTwoEnd) {
  for (int round = 0; round < 200; ++round) {
    Context first, second;
    auto below = std::make_optional(first.endingWith(second).child());
    // The threads cancel copies, which end the same contexts as the originals, while reset() lets
    // go of the child below the combined context.
    std::thread one([first] { first.cancel(); }), other([second] { second.cancel(); });
    below.reset();
    one.join();
    other.join();
  }
}

TEST(Context, EndsAtItsDeadline) {
  auto context = Context().within(1ms);
  auto slept = context.sleep(1h);
  ASSERT_FALSE(slept);
  EXPECT_TRUE(slept.error().is(errors::timedOut));
  context.cancel();
  EXPECT_TRUE(context.cause().is(errors::timedOut));
}

TEST(Context, WakesWhoeverWaits) {
  int pipe[2];
  ASSERT_EQ(::pipe(pipe), 0);
  Queue<int> first(1), second(1), full(1);
  // Takes the only place in the queue, so that the push below has to wait.
  full.offer(0);
  // Each entry returns true when its wait gave up. Nothing is written to the pipe and the queues
  // do not move, so only the cancel can end them.
  const std::pair<const char*, std::function<bool(const Context&)>> waits[] = {
      {"sleep", [](const Context& context) { return !context.sleep(1h); }},
      {"descriptor", [&](const Context& context) { return !context.waitReadable(pipe[0]); }},
      {"pop", [&](const Context& context) { return !first.pop(context); }},
      {"push", [&](const Context& context) { return !full.push(context, 1); }},
      {"end of another", [&](const Context& context) { return !Context().awaitEnd(context); }},
      {"two queues", [&](const Context& context) { return !waitAny(context, first, second); }},
  };
  for (const auto& [name, wait] : waits) {
    Context context;
    std::atomic<bool> stopped = false;
    std::thread waiting([&] { stopped = wait(context); });
    // This may run before the wait has begun or in the middle of it, and both must end it.
    context.cancel();
    waiting.join();
    EXPECT_TRUE(stopped) << name;
  }
  ::close(pipe[0]);
  ::close(pipe[1]);
}

TEST(Context, EndsWaitsWhenThereIsNoDescriptorLeft) {
  int pipe[2];
  ASSERT_EQ(::pipe(pipe), 0);
  rlimit former;
  ::getrlimit(RLIMIT_NOFILE, &former);
  // Only the soft limit is lowered, so the former one can be set again at the end.
  rlimit few{16, former.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  // dup() returns -1 once the limit is reached, so the last entry is no descriptor.
  std::vector<int> taken;
  while (taken.empty() || taken.back() >= 0) taken.push_back(::dup(pipe[0]));

  Context context;
  std::thread waiting([&] {  // a new thread has no descriptor of its own yet
    EXPECT_EQ(context.waitReadable(pipe[0]).error().text(), "stopped");
  });
  context.cancel(Error("stopped"));
  waiting.join();
  for (int descriptor : taken) ::close(descriptor);
  ::setrlimit(RLIMIT_NOFILE, &former);
  ::close(pipe[0]);
  ::close(pipe[1]);
}

TEST(Context, ADroppedWatchIsNeverCalled) {
  for (int round = 0; round < 200; ++round) {
    Context context;
    // Freed right after the watch is gone, so an action that ran late would touch freed memory.
    auto alive = std::make_unique<std::atomic<int>>(0);
    std::thread canceller([context] { context.cancel(); });
    {
      // Once the watch is destroyed at the closing brace, the action may neither be running nor
      // start later.
      auto watch = context.onCancel([&] { ++*alive; });
    }
    alive.reset();  // the sanitizers tell when the action still runs
    canceller.join();
  }
}

TEST(Queue, DeliversEverythingInOrderBetweenThreads) {
  Queue<int> queue(3);
  Context context;
  std::vector<int> received;
  std::thread consumer([&] {
    while (auto item = queue.pop(context)) received.push_back(*item);
  });
  for (int i = 0; i < 10'000; ++i) ASSERT_TRUE(queue.push(context, i));
  // Lets the consumer take what is still queued and then ends its loop, as nobody cancels the
  // context.
  queue.close();
  consumer.join();
  ASSERT_EQ(received.size(), 10'000u);
  EXPECT_TRUE(std::is_sorted(received.begin(), received.end()));
  EXPECT_FALSE(queue.offer(1));
}

TEST(Queue, AnItemReachesTheNextWhenTheFirstInLineGivesUp) {
  for (int round = 0; round < 200; ++round) {
    Queue<int> queue(1);
    Context context, impatient;
    std::atomic<int> received = 0;
    auto receive = [&](const Context& own) {
      // Whoever gets the item releases the second receiver, which would otherwise wait forever on
      // the empty queue.
      if (queue.pop(own)) ++received, context.cancel();
    };
    std::thread first(receive, impatient), second(receive, context);
    // The first receiver may give up just as the item is offered. The item must then pass to the
    // second.
    std::thread leaving([&] { impatient.cancel(); });
    EXPECT_TRUE(queue.offer(1));
    for (auto* thread : {&leaving, &first, &second}) thread->join();
    EXPECT_EQ(received, 1);
  }
}

TEST(KeyedLocks, AreGivenBackWhenAnotherTakesTheirPlace) {
  KeyedLocks<std::string> locks;
  auto held = locks.take(Context(), "first");
  // The new lock is taken before the assignment gives back the old one, so both are held for a
  // moment.
  held = locks.take(Context(), "second");
  EXPECT_TRUE(locks.take(Context(), "first"));
  EXPECT_FALSE(locks.take(Context().within(1ms), "second"));
}

}  // namespace
}  // namespace pelora

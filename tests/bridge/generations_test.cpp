#include "bridge/generations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "fakes/patience.h"

namespace pelora {
namespace {

std::string chunk(std::string_view text) {
  return fmt::format("data: {{\"choices\":[{{\"delta\":{{\"content\":\"{}\"}}}}]}}\n\n", text);
}

std::vector<std::string> drain(const Generation::Subscriber& frames) {
  std::vector<std::string> all;
  while (auto frame = frames->pop(fakes::patience())) all.push_back(**frame);
  return all;
}

TEST(Generation, KeepsTheTextOfEachKindOfFrame) {
  struct Case {
    std::vector<std::string> frames;
    std::string text, grounding;
  };
  std::string delta = "event: runtime\ndata: {\"kind\":\"message.delta\",\"data\":{\"text\":\"a\"}}\n\n";
  std::string completed = "event: runtime\r\ndata: {\"kind\":\"message.completed\",\"data\":{\"text\":\"ab\"}}\r\n\r\n";
  std::string another = "event: runtime\ndata: {\"kind\":\"message.completed\",\"data\":{\"text\":\"cd\"}}\n\n";
  const Case cases[] = {
      {{chunk("a"), "data: [DONE]\n\n", chunk("b")}, "ab", ""},
      {{delta, delta, completed}, "ab", ""},
      {{completed}, "ab", ""},
      {{delta, completed, chunk("-"), another, another}, "ab-\n\ncd", ""},
      {{"event: runtime\ndata: {\"kind\":\"tool.completed\",\"data\":{\"text\":\"a\"}}\n\n"}, "", ""},
      {{"event: grounding_sources\ndata: [1]\n\n", "event: grounding_sources\ndata: [2]\n\n"}, "", "[2]"},
      {{"event: permission_request\n" + chunk("a"), "data: {\"choices\":[]}\n\n", "data: {broken", ": ping\n\n", ""},
       "",
       ""},
  };
  for (const auto& row : cases) {
    Generation generation("model", nullptr);
    for (const auto& frame : row.frames) generation.record(frame);
    auto joined = generation.subscribe();
    EXPECT_EQ(joined.text, row.text) << testing::PrintToString(row.frames);
    EXPECT_EQ(joined.grounding, row.grounding);
    EXPECT_EQ(generation.snapshot().state, row.text.empty() ? "thinking" : "streaming");
  }
}

// A client that joins while frames come gets each of them exactly once, as text or as a frame.
TEST(Generation, NobodyMissesOrRepeatsAFrameByJoining) {
  Generation generation("model", nullptr);
  std::thread job([&] {
    for (int i = 0; i < 200; ++i) generation.record(chunk("x"));
    generation.finish();
  });
  std::vector<std::thread> clients;
  for (int i = 0; i < 8; ++i) {
    clients.emplace_back([&] {
      auto joined = generation.subscribe();
      auto later = joined.frames ? drain(joined.frames).size() : 0;
      EXPECT_EQ(joined.text.size() + later, 200u);
    });
  }
  job.join();
  for (auto& client : clients) client.join();
}

TEST(Generation, LetsGoOfAClientRatherThanLeaveOutText) {
  constexpr int most = 100'000;
  Generation generation("model", nullptr);
  auto slow = generation.subscribe().frames;
  for (int i = 0; i < most; ++i) generation.recordText({"x"});
  EXPECT_TRUE(generation.hasSubscribers());
  generation.recordText({"x"});
  EXPECT_FALSE(generation.hasSubscribers());
  EXPECT_EQ(drain(slow).size(), std::size_t(most));
}

TEST(Generation, EndsOnceAndDeliversWhatWaits) {
  Generation generation("model", nullptr);
  std::vector<std::string> calls;
  generation.bindRuntime([&](std::string_view) { calls.push_back("frame"); },
                         [&](const std::string& text, const std::optional<Error>& error) {
                           calls.push_back(text + "/" + (error ? error->text() : ""));
                           EXPECT_TRUE(generation.isDone());  // and so no lock is held
                         });
  auto joined = generation.subscribe();
  auto slow = generation.subscribe().frames;
  auto gone = generation.subscribe().frames;
  generation.unsubscribe(gone);
  for (int i = 0; i < 300; ++i) slow->offer(nullptr);
  generation.record(chunk("a"));
  generation.finish(Error("broken"));
  generation.finish();
  generation.record(chunk("late"));
  EXPECT_EQ(drain(joined.frames), std::vector{chunk("a")});
  EXPECT_FALSE(gone->ready());
  EXPECT_FALSE(generation.hasSubscribers());
  EXPECT_THAT(calls, testing::ElementsAre("frame", "a/broken", "frame"));
  EXPECT_TRUE(generation.subscribe().done);
}

TEST(GenerationRegistry, ANewJobCancelsTheUnfinishedOneOfItsKey) {
  GenerationRegistry registry;
  const Account account{"https://host", 3, 7};
  int cancelled = 0;
  auto first = registry.add(account, "key", "model", [&] {
    ++cancelled;
    registry.get(account, "key");  // a job may look around while it ends
  });
  auto second = registry.add(account, "key", "model", nullptr);
  EXPECT_TRUE(first->isDiscarded());
  EXPECT_EQ(cancelled, 1);
  EXPECT_EQ(registry.get(account, "key"), second);
  EXPECT_FALSE(registry.get({account.service, 4, 7}, "key")) << "the same number is another job there";
  EXPECT_NE(first->idempotencyKey(), second->idempotencyKey());

  second->finish();
  EXPECT_FALSE(registry.cancel(account, "key"));
  auto third = registry.add(account, "key", "model", [&] { ++cancelled; });
  EXPECT_FALSE(second->isDiscarded());
  EXPECT_TRUE(registry.cancel(account, "key"));
  registry.add(account, "key", "model", nullptr);
  EXPECT_FALSE(third->isDiscarded()) << "it was stopped, not replaced";
  EXPECT_EQ(cancelled, 2);
}

TEST(GenerationRegistry, ForgetsAFinishedJobAfterAMinute) {
  GenerationRegistry registry;
  const Account account{"https://host", 3, 7};
  std::weak_ptr<Generation> job = registry.add(account, "key", "model", nullptr);
  auto later = [](auto time) { return Clock::now() + time; };
  EXPECT_TRUE(registry.get(account, "key", later(1h)));
  job.lock()->finish();
  EXPECT_TRUE(registry.get(account, "key", later(59s)));
  EXPECT_FALSE(registry.get(account, "key", later(61s)));
  registry.sweep(later(59s));
  EXPECT_FALSE(job.expired());
  registry.sweep(later(61s));
  EXPECT_TRUE(job.expired());
}

}  // namespace
}  // namespace pelora

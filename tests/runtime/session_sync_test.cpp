#include "runtime/session_sync.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "http/replies.h"

namespace pelora::runtime {
namespace {

using fakes::need;

constexpr auto sessionPath = "/ai-runtime/desktop/session";

struct Portion {
  std::vector<EventEnvelope> events;
  void members(auto&& json) { json("events", events); }
};

class SessionSyncTest : public testing::Test {
 protected:
  void append(int count, const std::string& text = "a") {
    EventQueue events(count);
    for (int i = 0; i < count; ++i) {
      events.offer({.eventID = newUUID(), .kind = "message.delta", .data = {.text = text}});
    }
    std::vector<EventEnvelope> taken;
    while (!need(store.appendEvents(at, taken, events)).empty()) {
    }
  }

  Result<std::uint64_t> sync() { return synchronisation.send(context, account, at.sessionID); }

  // The service keeps what it gets, unless it is told to fail.
  void serve() {
    cloud.replace(sessionPath, [this](http::Request& request, http::ResponseWriter& reply) {
      auto portion = need(http::readJSON<Portion>(request));
      std::lock_guard lock(mutex);
      if (failures > 0 && --failures > 0) return http::writeError(reply, 503, "busy");
      for (const auto& event : portion.events) received.push_back(event.sequence);
      http::writeJSONText(reply, 200, "{}");
    });
  }

  std::vector<std::uint64_t> upTo(std::uint64_t last) {
    std::vector<std::uint64_t> all(last);
    std::iota(all.begin(), all.end(), 1);
    return all;
  }

  const Context context;
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{schema()}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  const Account account = accountOf(*bridge->config());
  Store store{*bridge, need(loadOrCreateKey(*bridge->config()))};
  SessionSync synchronisation{*bridge, store};
  const Admission at = need(store.admit(account, {.logicalConversationID = "chat:1", .model = "m1"},
                                        {.id = "codex-desktop", .location = "desktop", .health = {.state = "ready"}}));
  std::mutex mutex;
  int failures = 0;
  std::vector<std::uint64_t> received;
};

TEST_F(SessionSyncTest, SendsEachEventOnceWhoeverAsksAndWhateverFails) {
  serve();
  append(1200);
  std::vector<std::jthread> clients;
  for (int i = 0; i < 3; ++i) {
    clients.emplace_back([&] {
      for (int round = 0; round < 10; ++round) {
        append(7);
        {
          std::lock_guard lock(mutex);
          failures = 2;
        }
        (void)sync();  // some fail
      }
    });
  }
  clients.clear();
  failures = 0;
  EXPECT_EQ(need(sync()), 1410u);
  EXPECT_EQ(received, upTo(1410));
  EXPECT_EQ(need(store.session(context, account, at.sessionID)).syncedSequence, 1410u);
}

TEST_F(SessionSyncTest, GoesOnWithinAnAnswerThatIsPackedByNow) {
  serve();
  need(store.beginTurn(at, "r1"));
  append(30);
  EXPECT_EQ(need(sync()), 30u);
  append(500);
  need(store.completeTurn(at, "r1", "completed"));
  EXPECT_EQ(need(sync()), 530u);
  EXPECT_EQ(received, upTo(530));
}

TEST_F(SessionSyncTest, GoesOnAfterAServiceThatHung) {
  append(3);
  cloud.replace(sessionPath, fakes::hangs());
  auto sending = context.child();
  std::jthread impatient([&] {
    (void)cloud.calls(sessionPath, 1);
    sending.cancel();
  });
  EXPECT_TRUE(synchronisation.send(sending, account, at.sessionID).error().is(errors::cancelled));
  serve();
  EXPECT_EQ(need(sync()), 3u);
  EXPECT_EQ(received, upTo(3));
}

TEST_F(SessionSyncTest, SendsNothingThatStaysOnThisMachine) {
  ExecutionRequest request{.requestID = "r1", .instructions = "kept instructions", .resumeCursor = "native-1"};
  need(store.beginTurn(at, "r1", {}, &request));
  need(store.setNativeSessionRef(at, "native-1"));
  append(9, std::string(200'000, 'x'));
  serve();
  need(sync());
  need(sync());  // tells of the session itself, which may have changed
  auto calls = cloud.calls(sessionPath);
  ASSERT_EQ(calls.size(), 3u);  // the events are too long for one
  for (const auto& call : calls) {
    EXPECT_LT(call.body.size(), (1u << 20) + 2000);
    EXPECT_THAT(call.body, testing::HasSubstr(R"("providerInstanceId":"codex-desktop")"));
    EXPECT_THAT(call.body, testing::Not(testing::HasSubstr("native")));
    EXPECT_THAT(call.body, testing::Not(testing::HasSubstr("kept instructions")));
  }

  need(bridge->configuration().update([](Config& config) { config.userID = 8; }));
  EXPECT_FALSE(sync());
  EXPECT_EQ(cloud.calls(sessionPath).size(), 3u);
}

}  // namespace
}  // namespace pelora::runtime

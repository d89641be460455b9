// What AI turns cost beside the models: 100,000 pieces of text of one turn reach the store while three readers follow
// them, beside storing them alone.

#include <thread>

#include "fakes/bridge.h"
#include "measure.h"
#include "runtime/protocol/adapter.h"
#include "runtime/store.h"

namespace pelora::bench {
namespace {

using fakes::need;

constexpr int pieces = 100'000, readers = 3, mostAtOnce = 1000;

double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

struct Session {
  fakes::TestBridge bridge{{runtime::schema()}};
  const Account account = accountOf(*bridge->config());
  runtime::Store store{*bridge, need(runtime::loadOrCreateKey(*bridge->config()))};
  const runtime::Admission at = need(
      store.admit(account, {.logicalConversationID = "chat:1"}, {.location = "desktop", .health = {.state = "ready"}}));
};

runtime::EventEnvelope piece(const std::string& turn, int number) {
  return {.eventID = fmt::format("{}-{}", turn, number),
          .occurredAt = Time::now(),
          .kind = "message.delta",
          .data = {.text = "a word or two ", .role = "assistant"}};
}

void follow(Session& session) {
  Waiter waiter{Context()};
  auto watch = session.store.watch(session.at.sessionID, waiter);
  std::size_t bytes = 0;
  for (std::uint64_t last = 0; last < pieces;) {
    auto events = need(session.store.readEvents(Context(), session.account, session.at.sessionID, last, mostAtOnce));
    for (const auto& event : events) bytes += runtime::canonicalRuntimeFrame(event).size();
    if (events.empty()) {
      waiter.wait();
    } else {
      last = events.back().sequence;
    }
  }
}

// Pieces a second, when nobody else has a part in it.
double rateAlone() {
  Session session;
  const auto turn = newUUID();
  auto start = Clock::now();
  runtime::EventQueue events(500);
  for (int i = 1; i <= pieces; ++i) {
    events.offer(piece(turn, i));
    if (i % 500 == 0) need(session.store.appendEvents(session.at, events));
  }
  return pieces / secondsSince(start);
}

// The same when an agent sends them, and three clients follow.
double rateOfTurn() {
  Session session;
  runtime::EventQueue events(64);
  auto start = Clock::now();
  std::vector<std::jthread> others;
  others.emplace_back([&, turn = newUUID()] {
    for (int i = 1; i <= pieces; ++i) need(events.push(Context(), piece(turn, i)));
    events.close();
  });
  for (int i = 0; i < readers; ++i) others.emplace_back([&] { follow(session); });
  while (waitAny(Context(), events) && !need(session.store.appendEvents(session.at, events)).empty()) {
  }
  others.clear();
  return pieces / secondsSince(start);
}

void run() {
  auto rates = alternate(rateAlone, rateOfTurn, 5);
  report("pieces of one turn, stored and followed", fmt::format("{:.0f}/s", rates.floor),
         fmt::format("{:.0f}/s", rates.reached), fmt::format("50 %: {:.0f} %", 100 * rates.ratio), rates.ratio >= 0.5);
}

}  // namespace
}  // namespace pelora::bench

int main() { pelora::bench::run(); }

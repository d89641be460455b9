// What AI turns cost beside the models: to store their events, to follow them, and to open a session again.

#include <thread>

#include "fakes/bridge.h"
#include "fakes/recorder.h"
#include "measure.h"
#include "runtime/session_feed.h"
#include "runtime/turn_request.h"

namespace pelora::bench {
namespace {

using fakes::need;

constexpr int pieces = 100'000, readers = 3;
constexpr int turns = 50, piecesOfEach = 40;

double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }
double millisecondsSince(Clock::time_point start) { return secondsSince(start) * 1000; }

// The order of the members matters: `at` is made by admit, which needs the account and the store,
// and these need the bridge. `taken` is handed to each appendEvents of this session.
struct Session {
  fakes::TestBridge bridge{{runtime::schema()}};
  const Account account = accountOf(*bridge->config());
  runtime::Store store{*bridge, need(runtime::loadOrCreateKey(*bridge->config()))};
  const runtime::Admission at = admit("chat");
  std::vector<runtime::EventEnvelope> taken;

  runtime::Admission admit(const std::string& conversation) {
    return need(store.admit(account, {.logicalConversationID = conversation},
                            {.location = "desktop", .health = {.state = "ready"}}));
  }
};

// The id is made of both arguments, as in "a-0", so a pair should not come twice within one
// session.
runtime::EventEnvelope piece(const std::string& turn, int number) {
  return {.eventID = fmt::format("{}-{}", turn, number),
          .occurredAt = Time::now(),
          .kind = "message.delta",
          .data = {.text = "a word or two ", .role = "assistant"}};
}

// A connection that takes everything at once.
struct Client : fakes::Recorder {
  // Succeeds without doing anything, so that what is measured is the feed and not its receiver.
  Result<> write(std::string_view) override { return {}; }
};

// As clients get them, until no turn runs.
void follow(Session& session) {
  // Starts at 0 and so gets the session from its beginning. It returns once no turn runs: at once
  // after the stored events if none was begun.
  Client client;
  need(runtime::feedSession(Context(), client, session.store, session.account, session.at.sessionID, 0));
}

// Pieces a second, when nobody else has a part in it.
double rateAlone() {
  Session session;
  const auto turn = newUUID();
  auto start = Clock::now();
  // Holds exactly one batch. One thread both fills and empties it, so it must be emptied before
  // the next offer would find it full.
  runtime::EventQueue events(500);
  for (int i = 1; i <= pieces; ++i) {
    events.offer(piece(turn, i));
    // 100,000 pieces make 200 batches. The number of pieces has to be a multiple of 500, or the
    // rest would stay in the queue and still be counted.
    if (i % 500 == 0) need(session.store.appendEvents(session.at, session.taken, events));
  }
  return pieces / secondsSince(start);
}

// The same when an agent sends them, and three clients follow.
double rateOfTurn() {
  Session session;
  // Comes before the clients, which would otherwise find no running turn and stop following.
  need(session.store.beginTurn(session.at, "turn"));
  // Much smaller than the turn: push waits when the queue is full, so the sender goes no faster
  // than the store.
  runtime::EventQueue events(64);
  auto start = Clock::now();
  std::vector<std::jthread> others;
  others.emplace_back([&, turn = newUUID()] {
    for (int i = 1; i <= pieces; ++i) need(events.push(Context(), piece(turn, i)));
    events.close();
  });
  for (int i = 0; i < readers; ++i) others.emplace_back([&] { follow(session); });
  // Each pass stores what has gathered since the last one. An empty result means that the queue is
  // closed and used up.
  while (waitAny(Context(), events) && !need(session.store.appendEvents(session.at, session.taken, events)).empty()) {
  }
  // Ends the turn and thereby the clients. It must come before the threads are joined, which would
  // otherwise wait for clients that still follow.
  need(session.store.completeTurn(session.at, "turn", "completed"));
  // Joins the clients, so the rate includes the time until they have received everything.
  others.clear();
  return pieces / secondsSince(start);
}

// For one piece of each of fifty tasks that wait for every one of theirs.
template <class Store>
double millisecondsSideBySide(Store store) {
  auto start = Clock::now();
  std::vector<std::jthread> running;
  for (int turn = 0; turn < turns; ++turn) {
    // The number is copied because the loop changes it while the threads run.
    running.emplace_back([&, turn] {
      for (int i = 0; i < piecesOfEach; ++i) store(turn, i);
    });
  }
  running.clear();
  return millisecondsSince(start) / piecesOfEach;
}

// The least that a piece can cost: one row in a plain table of the same database, written by a
// statement of its own.
double millisecondsOfRow() {
  Session session;
  auto& database = session.bridge->database();
  need(database.run({"CREATE TABLE pieces (id INTEGER PRIMARY KEY, body TEXT)"}));
  return millisecondsSideBySide(
      [&](int, int) { need(database.run({"INSERT INTO pieces (body) VALUES ('a word or two')"})); });
}

double millisecondsOfPiece() {
  Session session;
  // The admissions are made before the clock starts, and the threads then just read them. Each
  // task has its own conversation, which is why the ids "a-0" to "a-39" can be the same in all of
  // them.
  std::vector<runtime::Admission> admitted;
  for (int turn = 0; turn < turns; ++turn) {
    admitted.push_back(session.admit(fmt::format("chat:{}", turn)));
  }
  return millisecondsSideBySide(
      [&](int turn, int i) { need(session.store.appendEvent(admitted[std::size_t(turn)], piece("a", i))); });
}

void fill(Session& session, int events, const std::string& turn = "a") {
  // Has room for all events, since they are offered before the first one is taken out. Several
  // calls for one session need different turns, or their ids would repeat.
  runtime::EventQueue queue{std::size_t(events)};
  for (int i = 0; i < events; ++i) queue.offer(piece(turn, i));
  while (queue.ready()) need(session.store.appendEvents(session.at, session.taken, queue));
}

// For the beginning and the end of a turn in a conversation that is new, and in one that has gone on for months.
void measureLongConversation() {
  auto takeTurn = [](Session& session) {
    // A new id for each round, because both sessions keep the turns of the rounds before.
    auto id = newUUID();
    auto start = Clock::now();
    need(session.store.beginTurn(session.at, id, runtime::userMessage("a word or two")));
    need(session.store.completeTurn(session.at, id, "completed"));
    return millisecondsSince(start);
  };
  Session fresh, old;
  fill(old, 100'000);
  auto times = alternate([&] { return takeTurn(fresh); }, [&] { return takeTurn(old); });
  report("a turn after 100,000 events", fmt::format("{:.2f} ms", times.floor), fmt::format("{:.2f} ms", times.reached),
         "at most 2 ms more", times.reached <= times.floor + 2);
}

// Reads the raw data of the events without making anything of it, which is the floor for what has
// to read them all.
double millisecondsOfRows(Session& session) {
  auto start = Clock::now();
  std::vector<std::string> rows;
  need(session.bridge->database().read(Context(), {"SELECT data FROM ai_runtime_events"}, into(rows, textOf(0))));
  return millisecondsSince(start);
}

void measureOpening() {
  Session session;
  fill(session, 10'000);
  auto open = [&] {
    auto start = Clock::now();
    // No turn was begun here, so this ends when the stored events have been handed over.
    follow(session);
    return millisecondsSince(start);
  };
  auto times = alternate([&] { return millisecondsOfRows(session); }, open);
  report("a session of 10,000 events opens", fmt::format("{:.1f} ms", times.floor),
         fmt::format("{:.1f} ms", times.reached), "at most 50 ms", times.reached <= 50);
}

// For an agent that joins a conversation of fifty turns, each with a thousand pieces of text and a hundred tools.
void measureRetelling() {
  Session session;
  auto event = [](std::string kind, runtime::EventData data) {
    return runtime::EventEnvelope{.eventID = newUUID(), .kind = std::move(kind), .data = std::move(data)};
  };
  for (int turn = 0; turn < 50; ++turn) {
    const auto id = newUUID();
    need(session.store.beginTurn(session.at, id, runtime::userMessage("a word or two")));
    // The turn's id goes into those of its pieces, which keeps them apart from the pieces of the
    // other turns.
    fill(session, 1000, id);
    std::vector<runtime::EventEnvelope> rest;
    for (int i = 0; i < 100; ++i) {
      const runtime::ToolEvent tool{.callID = std::to_string(i), .name = "command", .result = std::string(1000, 'a')};
      // The two events share a callID, which ties the completion to its start. With 1,000 pieces,
      // these 200 events make up nearly all of the 1,200 in the report.
      for (auto* kind : {"tool.started", "tool.completed"}) rest.push_back(event(kind, {.tool = tool}));
    }
    rest.push_back(event("message.completed", {.text = "Done."}));
    rest.push_back(event("status.changed", {.status = "completed"}));
    // Hands over the tools and the closing events together with the end of the turn, instead of
    // one by one.
    need(session.store.completeTurn(session.at, id, "completed", std::move(rest)));
  }
  auto retell = [&] {
    auto start = Clock::now();
    need(runtime::earlierConversation(Context(), session.store, session.account, session.at.sessionID, 400'000));
    return millisecondsSince(start);
  };
  auto times = alternate([&] { return millisecondsOfRows(session); }, retell);
  // The larger limit holds: a floor of 10 ms allows 50 ms, one of 20 ms allows 60 ms.
  report("50 turns of 1,200 events are told again", fmt::format("{:.1f} ms", times.floor),
         fmt::format("{:.1f} ms", times.reached), "at most 50 ms, or 3 times",
         times.reached <= std::max(50.0, 3 * times.floor));
}

void run() {
  // Rates, where more is better, so the ratio must not fall below its limit. The times below must
  // not exceed theirs.
  auto rates = alternate(rateAlone, rateOfTurn, 5);
  report("pieces of one turn, stored and followed", fmt::format("{:.0f}/s", rates.floor),
         fmt::format("{:.0f}/s", rates.reached), fmt::format("50 %: {:.0f} %", 100 * rates.ratio), rates.ratio >= 0.5);
  auto times = alternate(millisecondsOfRow, millisecondsOfPiece, 5);
  report("a piece of one of 50 turns", fmt::format("{:.2f} ms", times.floor), fmt::format("{:.2f} ms", times.reached),
         "at most 10 ms more", times.reached <= times.floor + 10);
  measureLongConversation();
  measureOpening();
  measureRetelling();
}

}  // namespace
}  // namespace pelora::bench

int main() { pelora::bench::run(); }

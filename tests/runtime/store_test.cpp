#include "runtime/store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/text.h"
#include "fakes/bridge.h"

namespace pelora::runtime {
namespace {

using fakes::need;
using fakes::reasonOf;

ProviderInstance instance(std::string id, std::string state = "ready", std::string location = "desktop") {
  return {.id = std::move(id), .location = std::move(location), .health = {.state = std::move(state)}};
}

EventEnvelope delta(std::string id, std::string text, Time time = Time::now()) {
  return {.eventID = std::move(id), .occurredAt = time, .kind = "message.delta", .data = {.text = std::move(text)}};
}

EventEnvelope message(std::string text, std::string role) {
  return {
      .eventID = newUUID(), .kind = "message.completed", .data = {.text = std::move(text), .role = std::move(role)}};
}

EventEnvelope approval(std::string kind, std::string requestID) {
  return {
      .eventID = newUUID(),
      .kind = "approval." + kind,
      .data = {.approval = ApprovalEvent{.requestID = std::move(requestID), .action = "run", .supportsSession = true}}};
}

class StoreTest : public testing::Test {
 protected:
  Result<Admission> admit(const ProviderInstance& provider, std::string transition = {}) {
    return store.admit(account,
                       {.transitionClientRequestID = std::move(transition),
                        .logicalConversationID = "chat:1",
                        .feature = "general",
                        .model = "m1"},
                       provider);
  }
  Result<EventEnvelope> tellInternally(EventEnvelope event) {
    EventQueue none(1);
    std::vector<EventEnvelope> only{std::move(event)};
    return need(store.appendInternalEvents(at.sessionID, at.segmentID, only, none)).front();
  }
  std::vector<EventEnvelope> events(std::uint64_t after = 0) {
    return need(store.readEvents(context, account, at.sessionID, after, 1000, 1 << 30));
  }

  const Context context;
  fakes::TestBridge bridge{{schema()}};
  const Account account = accountOf(*bridge->config());
  const Account stranger = {account.service, 3, 8};
  Store store{*bridge, need(loadOrCreateKey(*bridge->config()))};
  const Admission at = need(admit(instance("codex-desktop")));
};

TEST_F(StoreTest, AConversationKeepsItsSessionAndChangesProvidersOnlyWhenAsked) {
  EXPECT_EQ(need(admit(instance("codex-desktop"))).segmentID, at.segmentID);
  auto refused = admit(instance("claude-desktop"));
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().is(otherProvider));
  EXPECT_EQ(need(store.findSession(context, account, "chat:1")).active().id, at.segmentID);

  need(store.beginTurn(at, "r1"));
  EXPECT_TRUE(admit(instance("claude-desktop"), "t1").error().is(stillWorking));
  need(store.completeTurn(at, "r1", "completed"));
  auto moved = need(admit(instance("claude-desktop"), "t1"));
  EXPECT_EQ(moved.sessionID, at.sessionID);
  EXPECT_NE(moved.segmentID, at.segmentID);
  EXPECT_EQ(need(admit(instance("claude-desktop"), "t1")).segmentID, moved.segmentID);
  EXPECT_TRUE(store.beginTurn(at, "r2").error().is(otherProvider));

  auto session = need(store.session(context, account, at.sessionID));
  ASSERT_EQ(session.segments.size(), 2u);
  EXPECT_TRUE(session.segments[0].closedAt);
  EXPECT_EQ(session.active().providerInstanceID, "claude-desktop");
  EXPECT_TRUE(store.session(context, stranger, at.sessionID).error().is(errors::notFound));
}

TEST_F(StoreTest, AdmitsWhateverModelsAreReadyHere) {
  const std::tuple<ProviderInstance, bool, bool> cases[] = {
      {instance("a"), true, true},
      {instance("a", "degraded"), false, false},
      {instance("cloud-desktop", "ready", "cloud"), true, true},
      {instance("a", "ready", "paired-desktop"), false, true},
  };
  for (const auto& [provider, admitted, audited] : cases) {
    AdmissionRequest request{.logicalConversationID = newUUID()};
    EXPECT_EQ(bool(store.admit(account, request, provider)), admitted);
    request.logicalConversationID = newUUID();
    EXPECT_EQ(bool(store.admitLifecycleAudit(account, request, provider)), audited);
  }
}

TEST_F(StoreTest, StoresEachEventOnceHoweverAdaptersNameThem) {
  auto time = Time::at(1'700'000'000, 123'456'789);
  auto first = need(store.appendEvent(at, delta("s:1", "a", time)));
  EXPECT_EQ(first.sequence, 1u);
  EXPECT_EQ(first.logicalConversationID, at.sessionID);
  EXPECT_EQ(first.occurredAt, time);

  // The same again, then the first event of the next turn, which has the same name, and that one again.
  EXPECT_EQ(need(store.appendEvent(at, delta("s:1", "a", time))).sequence, 1u);
  EXPECT_EQ(need(store.appendEvent(at, delta("s:1", "a", Time()))).sequence, 1u);
  auto next = need(store.appendEvent(at, delta("s:1", "b", time + 1ns)));
  EXPECT_EQ(next.sequence, 2u);
  EXPECT_NE(next.eventID, "s:1");
  EXPECT_EQ(need(store.appendEvent(at, delta("s:1", "b", time + 1ns))).eventID, next.eventID);

  auto stored = events();
  ASSERT_EQ(stored.size(), 2u);
  EXPECT_EQ(json::encode(stored[0]), json::encode(first));
  EXPECT_EQ(json::encode(stored[1]), json::encode(next));
}

TEST_F(StoreTest, TheAnswersOfOldTurnsReadAsBeforeButTakeLessRoom) {
  auto rows = [&] {
    std::int64_t count = 0;
    need(bridge->database().read(context, {"SELECT count(*) FROM ai_runtime_events"}, [&](const Row& row) {
      count = row.number(0);
      return false;
    }));
    return count;
  };
  auto take = [&](const std::string& turn) {
    need(store.beginTurn(at, turn));
    EventQueue queue(500);
    for (int i = 0; i < 450; ++i) {
      queue.offer(delta(fmt::format("s:{}", i), i == 300 ? std::string(5000, 'x') : fmt::format("{} ", i)));
    }
    queue.offer(message("whole", "assistant"));
    queue.offer(delta("s:450", "last"));
    std::vector<EventEnvelope> taken;
    need(store.appendEvents(at, taken, queue));
  };
  take("r1");
  const auto before = events();
  need(store.completeTurn(at, "r1", "completed"));
  EXPECT_EQ(json::encode(events()), json::encode(before));
  EXPECT_EQ(rows(), 3);  // one of pieces, and two that stand alone

  // Whoever was cut off anywhere misses nothing.
  for (std::uint64_t after : {0, 1, 199, 200, 201, 299, 449, 450, 451, 452}) {
    auto rest = need(store.readEvents(context, account, at.sessionID, after, 7, 4000));
    auto expected = std::min<std::size_t>(7, 452 - after);
    if (after <= 300 && after + expected > 300) expected = std::max<std::size_t>(1, 300 - after);  // a long one
    ASSERT_EQ(rest.size(), expected) << after;
    for (std::size_t i = 0; i < rest.size(); ++i) EXPECT_EQ(json::encode(rest[i]), json::encode(before[after + i]));
  }

  // Adapters use their ids again, and readers must be able to tell the events apart.
  take("r2");
  std::set<std::string> ids;
  for (const auto& event : events()) ids.insert(event.eventID);
  EXPECT_EQ(ids.size(), 904u);
  EXPECT_EQ(need(store.session(context, account, at.sessionID)).lastSequence, 904u);
}

TEST_F(StoreTest, AnEventThatIsNoGoodFailsAlone) {
  EventEnvelope progress{.eventID = "p", .kind = "progress.updated", .data = {.message = "Working"}};
  EventEnvelope huge = delta("h", std::string(300'000, 'x'));
  EventQueue queue(4);
  std::vector<EventEnvelope> taken{delta("1", "")};
  const std::string answer(300'000, '<');  // six times as long in JSON
  for (auto& event : {progress, huge, message(answer, "")}) queue.offer(event);
  auto stored = need(store.appendEvents(at, taken, queue));
  ASSERT_EQ(stored.size(), 4u);
  EXPECT_FALSE(stored[0]);
  EXPECT_EQ(stored[1]->data.summary, "Working");
  EXPECT_EQ(reasonOf(stored[2]), "AI runtime event payload is invalid");
  ASSERT_TRUE(stored[3]);  // an answer that is too long for one event takes several
  std::string told;
  for (const auto& event : events()) told += event.data.text;
  EXPECT_EQ(told, answer);

  auto foreign = at;
  foreign.account = stranger;
  queue.offer(delta("2", "a"));
  EXPECT_TRUE(store.appendEvents(foreign, taken, queue).error().is(errors::notFound));
  EXPECT_EQ(need(store.appendEvents(at, taken, queue)).size(), 1u);
}

TEST_F(StoreTest, InternalEventsKeepOnlyTheCodeOfAnError) {
  auto tell = [&](std::string code) {
    EventEnvelope error{.eventID = newUUID(), .kind = "error", .data = {.message = "/home/ann failed", .code = code}};
    return need(tellInternally(error)).data;
  };
  EXPECT_EQ(tell(" coding_harness_failed").code, "coding_harness_failed");
  EXPECT_EQ(tell("Oh no").code, "execution_failed");
  EXPECT_EQ(tell("a").message, "The AI runtime could not complete this request.");
  EventQueue queue(2);
  std::vector<EventEnvelope> taken{{}};
  queue.offer(message("hi", "assistant"));
  auto stored = need(store.appendInternalEvents(at.sessionID, at.segmentID, taken, queue));
  ASSERT_EQ(stored.size(), 2u);
  EXPECT_EQ(reasonOf(stored[0]), "AI runtime event ID is required");
  EXPECT_EQ(stored[1]->data.text, "hi");
}

TEST_F(StoreTest, ARequestHasOneTurnAndATurnOneEnd) {
  ExecutionRequest request;
  request.input = "hello";
  request.resumeCursor = "thread";
  need(store.beginTurn(at, "r1", {message("hello", "user")}, &request));
  EXPECT_TRUE(store.beginTurn(at, "r1").error().is(errors::exists));
  EXPECT_TRUE(store.beginTurn(at, "r2").error().is(stillWorking));

  need(store.markTurnEffectStarted(at, "r1"));
  need(store.countRecovery(at, "r1"));
  EXPECT_TRUE(need(store.abandonedTurns(context)).empty());
  Store next(*bridge, "");
  auto running = need(next.abandonedTurns(context));
  ASSERT_EQ(running.size(), 1u);
  EXPECT_EQ(running[0].at.account, account);
  EXPECT_EQ(running[0].at.logicalConversationID, "chat:1");
  EXPECT_TRUE(running[0].turn.effectStarted);
  EXPECT_EQ(running[0].turn.recoveries, 1);
  EXPECT_EQ(running[0].request->input, "hello");
  EXPECT_EQ(running[0].request->resumeCursor, "");

  need(store.appendEvent(at, delta("1", "hi")));
  need(store.completeTurn(at, "r1", "completed", {message("hi", "assistant")}));
  need(store.completeTurn(at, "r1", "failed", {message("too late", "assistant")}));
  auto turn = need(store.findTurn(context, account, at.sessionID, "r1")).value();
  EXPECT_EQ(turn.status, "completed");
  EXPECT_EQ(turn.firstSequence, 2u);
  EXPECT_EQ(turn.lastSequence, 3u);
  auto session = need(store.session(context, account, at.sessionID));
  EXPECT_GT(session.updatedAt, session.createdAt);
  EXPECT_EQ(events().size(), 3u);
  EXPECT_TRUE(need(next.abandonedTurns(context)).empty());
  EXPECT_TRUE(store.completeTurn(at, "r9", "failed").error().is(errors::notFound));
  // What the wiki had on the question is kept no longer than needed: pages may be deleted.
  EXPECT_EQ(need(bridge->database().run({"DELETE FROM ai_runtime_turns WHERE request IS NOT NULL"})), 0);

  std::vector<std::string> said;
  auto take = [&](const Store::Recalled& event) { return said.push_back(event.data().text), false; };
  for (auto [after, before] : {std::pair(0, 4), std::pair(0, 2), std::pair(1, 2)}) {
    need(store.readBack(context, account, at.sessionID, after, before, take));
  }
  EXPECT_THAT(said, testing::ElementsAre("hi", "hello"));
}

TEST_F(StoreTest, WhatATurnAsksIsAnsweredOnce) {
  need(tellInternally(approval("requested", "of a run")));
  need(store.beginTurn(at, "r1"));
  for (auto id : {"a", "b"}) need(store.appendEvent(at, approval("requested", id)));
  auto pending = need(store.pendingRequests(context, account, at.sessionID));
  ASSERT_EQ(pending.size(), 2u);
  EXPECT_FALSE(store.claimRequest(at, "approval", "of a run"));

  EXPECT_FALSE(store.claimRequest(at, "question", "a"));
  auto claimed = need(store.claimRequest(at, "approval", "a"));
  EXPECT_EQ(claimed.subject, "run");
  EXPECT_TRUE(claimed.supportsSession);
  EXPECT_TRUE(store.claimRequest(at, "approval", "a").error().is(errors::notFound));
  need(store.putBackRequest(at, "a"));
  need(store.claimRequest(at, "approval", "a"));

  // Both the adapter and whoever handed it the answer tell of it.
  auto told = need(store.appendEvent(at, approval("resolved", "a")));
  EXPECT_EQ(need(store.appendEvent(at, approval("resolved", "a"))).sequence, told.sequence);
  need(store.putBackRequest(at, "a"));
  EXPECT_FALSE(store.claimRequest(at, "approval", "a"));
  need(store.appendEvent(at, approval("requested", "a")));  // adapters use their ids again
  need(store.claimRequest(at, "approval", "a"));

  need(store.completeTurn(at, "r1", "failed"));
  EXPECT_FALSE(store.claimRequest(at, "approval", "b"));
  EXPECT_TRUE(need(store.pendingRequests(context, account, at.sessionID)).empty());
}

TEST_F(StoreTest, NamesOfAgentSessionsAreSealed) {
  EXPECT_EQ(need(store.nativeSessionRef(context, at)), "");
  need(store.setNativeSessionRef(at, "thread-of-the-agent"));
  EXPECT_EQ(need(store.nativeSessionRef(context, at)), "thread-of-the-agent");
  for (const auto& file : fs::directory_iterator(bridge.folder() / "data")) {
    EXPECT_EQ(files::read(file.path()).value_or("").find("thread-of"), std::string::npos);
  }
  auto keyFile = bridge->config()->dataFolder() / "ai-runtime.key";
  need(files::replace(keyFile, ""));  // as a crash of the system may leave it
  Store withAnotherKey(*bridge, need(loadOrCreateKey(*bridge->config())));
  EXPECT_EQ(need(withAnotherKey.nativeSessionRef(context, at)), "");
  need(store.setNativeSessionRef(at, ""));
  EXPECT_EQ(need(store.nativeSessionRef(context, at)), "");
}

TEST_F(StoreTest, ReadersMissNothingWhileSeveralWrite) {
  constexpr int writers = 4, eventsOfEach = 100;
  std::vector<std::jthread> writing;
  for (int writer = 0; writer < writers; ++writer) {
    writing.emplace_back([&, writer] {
      for (int i = 0; i < eventsOfEach; ++i) need(store.appendEvent(at, delta(fmt::format("{}:{}", writer, i), "a")));
    });
  }
  Waiter waiter(context.within(60s));
  auto watch = store.watch(at.sessionID, waiter);
  std::set<std::string> seen;
  std::uint64_t last = 0;
  do {
    for (const auto& event : events(last)) {
      EXPECT_EQ(event.sequence, ++last);
      EXPECT_TRUE(seen.insert(event.eventID).second);
    }
  } while (last < writers * eventsOfEach && waiter.wait());
  EXPECT_EQ(seen.size(), std::size_t(writers * eventsOfEach));
}

// Takes one turn after the other, and tells of each event that is stored and of each turn that has ended.
[[noreturn]] void takeTurns(const fs::path& folder, int output) {
  fakes::TestBridge bridge({schema()}, {}, folder);
  Store store(*bridge, need(loadOrCreateKey(*bridge->config())));
  auto at = need(store.admit(accountOf(*bridge->config()), {.logicalConversationID = "chat:1"}, instance("a")));
  auto tell = [&](const std::string& line) { need(files::writeAll(output, line + "\n")); };
  while (true) {
    auto turn = newUUID();
    need(store.beginTurn(at, turn, {message("hello", "user")}));
    for (int i = 0; i < 5; ++i) {
      auto event = need(store.appendEvent(at, delta(fmt::format("a:{}", i), "a")));
      tell(fmt::format("{} {}", event.sequence, event.eventID));
    }
    need(store.completeTurn(at, turn, "completed", {message("hi", "assistant")}));
    tell("ended " + turn);
  }
}

TEST(KilledStore, LosesAndRepeatsNothingThatWasAcknowledged) {
  fakes::Folder folder;
  std::set<std::string> told;
  for (int kill = 0; kill < 10; ++kill) {
    int lines[2];
    ASSERT_EQ(::pipe(lines), 0);
    auto child = ::fork();
    if (child == 0) takeTurns(folder.path(), lines[1]);
    ::close(lines[1]);
    std::string output, piece(1 + std::size_t(kill) * 37, ' ');
    for (ssize_t size; (size = ::read(lines[0], piece.data(), piece.size())) > 0;) {
      output.append(piece, 0, std::size_t(size));
      if (output.size() >= piece.size()) ::kill(child, SIGKILL);
    }
    ::close(lines[0]);
    ::waitpid(child, nullptr, 0);
    auto whole = std::string_view(output).substr(0, output.rfind('\n'));
    for (auto line : text::split(whole, "\n")) told.emplace(line);

    fakes::TestBridge bridge({schema()}, {}, folder.path());
    Store store(*bridge, "");
    auto account = accountOf(*bridge->config());
    auto session = need(store.findSession(Context(), account, "chat:1"));
    std::set<std::string> ids;
    for (const auto& event : need(store.readEvents(Context(), account, session.id, 0, 100'000, 1 << 30))) {
      ids.insert(event.eventID);
      EXPECT_EQ(event.sequence, ids.size());
      told.erase(fmt::format("{} {}", event.sequence, event.eventID));
    }
    EXPECT_EQ(session.lastSequence, ids.size());
    for (const auto& running : need(store.abandonedTurns(Context()))) {
      EXPECT_FALSE(told.contains("ended " + running.turn.requestID));
      need(store.completeTurn(running.at, running.turn.requestID, "interrupted"));
    }
    std::erase_if(told, [](auto& line) { return line.starts_with("ended"); });
    EXPECT_THAT(told, testing::IsEmpty());
  }
}

}  // namespace
}  // namespace pelora::runtime

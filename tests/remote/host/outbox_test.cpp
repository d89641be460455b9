#include "remote/host/outbox.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "remote/paired_machine.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::remote {
namespace {

const std::string eventsPath = "/remote-desktop-host/12/command/event";

class OutboxTest : public testing::Test, public PairedMachine {
 protected:
  CommandReference commandOf(std::uint64_t session) {
    return referenceOf(account, service.send("assistant.complete", "{}", session));
  }
  OutboxEntry store(std::uint64_t session, std::string text = "Hello") {
    CommandEvent event{.eventID = newRemoteHostRelayID(),
                       .kind = "assistant-content",
                       .content = std::move(text),
                       .state = "completed",
                       .occurredAt = Time::now()};
    return fakes::need(outbox.persistRemoteAssistantTerminalEvent(commandOf(session), event));
  }
  Result<> deliver(const OutboxEntry& entry) { return outbox.deliverRemoteAssistantOutboxEntry(patience, entry); }
  Outbox::Session flush(std::uint64_t session) {
    return outbox.flushRemoteAssistantOutboxSession(patience, account, session);
  }
  Result<> flushDue() { return outbox.flushDueRemoteAssistantOutbox(patience, account); }

  void change(std::string_view text, std::vector<SQLValue> values = {}) {
    fakes::need(bridge.database().run({text, std::move(values)}));
  }
  std::string valueOf(std::uint64_t session, std::string_view column) {
    std::string value = "none";
    fakes::need(bridge.database().read(
        patience,
        {fmt::format("SELECT {} FROM remote_assistant_terminal_outbox WHERE session_id = ?", column), {session}},
        into(value, textOf(0))));
    return value;
  }
  std::vector<std::string> told() {
    std::vector<std::string> texts;
    for (const auto& event : service.events()) texts.push_back(event["Content"]);
    return texts;
  }

  const Account account = accountOf(*bridge.config());
  const Context patience = machine.patience;
  Outbox outbox{host};
};

TEST_F(OutboxTest, TellsTheEndOfASessionOnce) {
  EXPECT_FALSE(flush(5).found);
  auto first = store(5, "First");
  EXPECT_EQ(store(5, "Second").event.eventID, first.event.eventID);
  EXPECT_TRUE(deliver(first));
  EXPECT_TRUE(deliver(first));
  auto session = flush(5);
  EXPECT_TRUE(session.found && session.delivered);
  EXPECT_EQ(session.terminalState, "completed");
  EXPECT_THAT(told(), ElementsAre("First"));
  EXPECT_EQ(valueOf(5, "delivery_status"), "delivered");
}

// Such texts grow most when they are written as JSON.
TEST_F(OutboxTest, KeepsLongPages) {
  const std::string page(16'000, '<');
  store(5, page);
  EXPECT_TRUE(flush(5).delivered);
  EXPECT_THAT(told(), ElementsAre(page));
}

TEST_F(OutboxTest, TriesAgainUnlessTheServiceWillNeverTakeIt) {
  const std::string off = R"({"error":" THIS desktop is not available for remote commands "})";
  const std::tuple<int, std::string, std::string> cases[] = {
      {408, "", "pending"},       {429, "", "pending"},      {503, "", "pending"},
      {401, "", "pending"},       {409, off, "pending"},     {404, "<h1>Not Found</h1>", "pending"},
      {409, "", "quarantined"},   {400, off, "quarantined"}, {403, "", "quarantined"},
      {404, "{}", "quarantined"},
  };
  std::uint64_t session = 10;
  for (const auto& [status, body, expected] : cases) {
    cloud.replace(eventsPath, fakes::answers(status, body));
    EXPECT_FALSE(deliver(store(++session)));
    EXPECT_EQ(valueOf(session, "delivery_status"), expected) << status << body;
    EXPECT_THAT(valueOf(session, "last_error"), HasSubstr("persist remote command event: "));
  }
  EXPECT_EQ(flush(session).delivered.error().text(), "remote assistant terminal event is quarantined");

  cloud.replace(eventsPath, fakes::hangs());
  EXPECT_FALSE(outbox.deliverRemoteAssistantOutboxEntry(patience.within(50ms), store(5)));
  EXPECT_EQ(valueOf(5, "delivery_status"), "pending");
  cloud.replace(eventsPath);
  EXPECT_TRUE(flush(5).delivered);
  EXPECT_THAT(told(), ElementsAre("Hello"));
}

TEST_F(OutboxTest, WaitsLongerAfterEachFailure) {
  cloud.replace(eventsPath, fakes::answers(503));
  auto entry = store(5);
  std::vector<long> pauses;
  for (int attempt = 0; attempt < 7; ++attempt) {
    EXPECT_FALSE(deliver(entry));
    auto pause =
        Time::parse(valueOf(5, "next_attempt_at")).value() - Time::parse(valueOf(5, "last_attempt_at")).value();
    pauses.push_back(std::chrono::round<std::chrono::minutes>(pause * 4).count());  // in quarters of a minute
  }
  EXPECT_THAT(pauses, ElementsAre(3, 6, 12, 24, 48, 60, 60));
  EXPECT_TRUE(flushDue());  // it isn't due
  EXPECT_EQ(valueOf(5, "attempt_count"), "7");
}

TEST_F(OutboxTest, PostsWhatIsDueOfAnAccount) {
  for (std::uint64_t session = 1; session <= 9; ++session) store(session, std::to_string(session));
  change("UPDATE remote_assistant_terminal_outbox SET user_id = 8 WHERE session_id = 1");
  change("UPDATE remote_assistant_terminal_outbox SET service = '', tenant_id = 0, user_id = 0 WHERE session_id = 2");
  change(
      "UPDATE remote_assistant_terminal_outbox SET event_json = replace(event_json, '{', '{\"More\":1,') "
      "WHERE session_id = 3");
  change("UPDATE remote_assistant_terminal_outbox SET event_json = event_json || '{}' WHERE session_id = 4");
  auto flushed = flushDue();
  ASSERT_FALSE(flushed);
  EXPECT_THAT(flushed.error().text(), HasSubstr("decode remote assistant terminal event: "));
  EXPECT_THAT(told(), ElementsAre("2", "5", "6", "7", "8", "9"));
  EXPECT_EQ(valueOf(1, "delivery_status"), "pending");
  EXPECT_EQ(valueOf(3, "last_error"), "malformed terminal outbox payload");
  EXPECT_EQ(valueOf(4, "delivery_status"), "quarantined");
  EXPECT_TRUE(flushDue());

  change(
      "UPDATE remote_assistant_terminal_outbox SET next_attempt_at = ?1, retain_until = ?1 WHERE session_id IN (3, 5)",
      {Time::now() - 1s});
  EXPECT_TRUE(flushDue());
  EXPECT_EQ(valueOf(3, "session_id") + valueOf(5, "session_id"), "nonenone");
  EXPECT_EQ(valueOf(6, "session_id"), "6");
}

TEST_F(OutboxTest, PostsWhatWasStoredInAnotherZone) {
  auto at = store(5).event.occurredAt;
  auto local = (at + 2h).text();
  local.replace(local.size() - 1, 1, "+02:00");
  change("UPDATE remote_assistant_terminal_outbox SET event_json = replace(event_json, ?, ?)", {at.text(), local});
  EXPECT_TRUE(flushDue());
  EXPECT_THAT(told(), ElementsAre("Hello"));
}

// However many rows there are, a heartbeat reads those that it is about.
TEST_F(OutboxTest, FindsWhatIsDueByAnIndex) {
  const std::pair<std::string, std::string> cases[] = {
      {"SELECT event_json FROM remote_assistant_terminal_outbox WHERE next_attempt_at <= '' AND "
       "delivery_status = 'pending' AND service = '' AND tenant_id = 3 AND user_id = 7 ORDER BY next_attempt_at, "
       "created_at",
       "_account"},
      {"SELECT event_id FROM remote_assistant_terminal_outbox WHERE next_attempt_at <= '' AND retain_until <= '' AND "
       "delivery_status <> 'pending' ORDER BY next_attempt_at",
       "_settled"},
  };
  for (const auto& [query, index] : cases) {
    std::vector<std::string> steps;
    fakes::need(bridge.database().read(patience, {"EXPLAIN QUERY PLAN " + query}, into(steps, textOf(3))));
    EXPECT_THAT(steps, ElementsAre(HasSubstr("USING INDEX idx_remote_assistant_terminal_outbox" + index)));
  }
}

TEST_F(OutboxTest, PostsEightAtATime) {
  for (std::uint64_t session = 1; session <= 9; ++session) store(session, std::to_string(session));
  EXPECT_TRUE(flushDue());
  EXPECT_EQ(told().size(), 8u);
  EXPECT_EQ(valueOf(9, "delivery_status"), "pending");
}

TEST_F(OutboxTest, PostsTheSameAgainWhenItCantKeepThatItHas) {
  change(
      "CREATE TRIGGER full BEFORE UPDATE ON remote_assistant_terminal_outbox WHEN new.delivery_status = 'delivered' "
      "BEGIN SELECT raise(ABORT, 'the disk is full'); END");
  auto done = deliver(store(5));
  ASSERT_FALSE(done);
  EXPECT_THAT(done.error().text(), HasSubstr("acknowledge remote assistant terminal outbox: "));
  EXPECT_EQ(valueOf(5, "delivery_status"), "pending");
  change("DROP TRIGGER full");
  EXPECT_TRUE(flushDue());
  auto posts = cloud.calls(eventsPath);
  ASSERT_EQ(posts.size(), 2u);
  EXPECT_EQ(posts[0].body, posts[1].body);
  EXPECT_EQ(valueOf(5, "delivery_status"), "delivered");
}

}  // namespace
}  // namespace pelora::remote

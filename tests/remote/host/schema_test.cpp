/*
 * Checks that preparing a database with today's schema takes over an outbox table of the first
 * version with the rows in it, and that the new table keeps sessions of different services apart.
 * The old table is made by hand, filled, and then migrated in place.
 */
#include "remote/host/schema.h"

#include <gtest/gtest.h>

#include "fakes/folder.h"
#include "fakes/need.h"

namespace pelora::remote {
namespace {

TEST(Schema, KeepsWhatWaitsInFilesOfTheFirstVersion) {
  fakes::Folder folder;
  auto database = fakes::need(Database::open(folder.path() / "cache.db"));
  // This table has neither a service nor a delivery_status column, and it allows a session number
  // only once in all.
  for (auto statement : {
           R"(CREATE TABLE remote_assistant_terminal_outbox (
                 event_id TEXT PRIMARY KEY, session_id INTEGER NOT NULL, host_id INTEGER NOT NULL,
                 command_json TEXT NOT NULL, event_json TEXT NOT NULL, terminal_state TEXT NOT NULL,
                 created_at TEXT NOT NULL, next_attempt_at TEXT NOT NULL, last_attempt_at TEXT,
                 attempt_count INTEGER NOT NULL DEFAULT 0, last_error TEXT, UNIQUE(session_id)))",
           R"(INSERT INTO remote_assistant_terminal_outbox (event_id, session_id, host_id, command_json, event_json,
                 terminal_state, created_at, next_attempt_at) VALUES ('e', 1, 1, '{}', '{}', 'completed', '', ''))"}) {
    fakes::need(database->run({statement}));
  }
  // The waiting row must come through with an empty service and as pending, or its event would be
  // lost in the update.
  fakes::need(database->prepare({schema()}));

  std::string status;
  fakes::need(database->read(
      Context(), {"SELECT delivery_status FROM remote_assistant_terminal_outbox WHERE event_id = 'e' AND service = ''"},
      into(status, textOf(0))));
  EXPECT_EQ(status, "pending");

  // Numbers of sessions are only unique within a service.
  auto add = [&](std::string service, std::string event) {
    return database->run({R"(INSERT INTO remote_assistant_terminal_outbox (service, event_id, session_id, host_id,
                               command_json, event_json, terminal_state, created_at, next_attempt_at)
                             VALUES (?, ?, 1, 1, '{}', '{}', 'completed', '', ''))",
                          {service, event}});
  };
  // The old row also has session 1, so this insert shows that the old UNIQUE(session_id) is gone.
  // The third insert repeats both service and session and fails, though its event is new.
  EXPECT_TRUE(add("https://one.test", "a"));
  EXPECT_TRUE(add("https://two.test", "b"));
  EXPECT_FALSE(add("https://two.test", "c"));
}

}  // namespace
}  // namespace pelora::remote

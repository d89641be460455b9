#include "remote/host/schema.h"

namespace pelora::remote {

namespace {

// Numbers of sessions are those of a service. An empty one is that of whoever signs in first.
constexpr auto outbox =
    R"(CREATE TABLE IF NOT EXISTS remote_assistant_terminal_outbox (
       event_id TEXT PRIMARY KEY, session_id INTEGER NOT NULL, host_id INTEGER NOT NULL,
       command_json TEXT NOT NULL, event_json TEXT NOT NULL, terminal_state TEXT NOT NULL,
       created_at TEXT NOT NULL, next_attempt_at TEXT NOT NULL, last_attempt_at TEXT,
       attempt_count INTEGER NOT NULL DEFAULT 0, last_error TEXT,
       delivery_status TEXT NOT NULL DEFAULT 'pending', delivered_at TEXT, retain_until TEXT,
       service TEXT NOT NULL DEFAULT '', tenant_id INTEGER NOT NULL DEFAULT 0, user_id INTEGER NOT NULL DEFAULT 0,
       UNIQUE (service, session_id)))";

Database::Step firstStep() {
  return {
      outbox,
      "ALTER TABLE remote_assistant_terminal_outbox RENAME TO earlier",
      outbox,
      // The earliest ones lack some of the last columns.
      R"(INSERT INTO remote_assistant_terminal_outbox SELECT * FROM earlier
           NATURAL LEFT JOIN (SELECT 'pending' AS delivery_status, NULL AS delivered_at, NULL AS retain_until)
           NATURAL LEFT JOIN (SELECT '' AS service, 0 AS tenant_id, 0 AS user_id))",
      "DROP TABLE earlier",
      R"(CREATE INDEX idx_remote_assistant_terminal_outbox_due
         ON remote_assistant_terminal_outbox (next_attempt_at, created_at))",
      // Each heartbeat looks for what is to be posted and cleared, however many rows wait or belong to others.
      R"(CREATE INDEX idx_remote_assistant_terminal_outbox_account ON remote_assistant_terminal_outbox
         (service, tenant_id, user_id, delivery_status, next_attempt_at, created_at))",
      R"(CREATE INDEX idx_remote_assistant_terminal_outbox_settled ON remote_assistant_terminal_outbox
         (next_attempt_at, retain_until) WHERE delivery_status <> 'pending')",
      R"(CREATE TABLE IF NOT EXISTS remote_accepted_commands (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, command_id INTEGER NOT NULL,
         host_id INTEGER NOT NULL, session_id INTEGER NOT NULL, envelope_id TEXT NOT NULL, digest TEXT NOT NULL,
         expires_at TEXT NOT NULL, operation TEXT NOT NULL, run_id TEXT NOT NULL, event_id TEXT NOT NULL,
         PRIMARY KEY (service, command_id)))",
  };
}

}  // namespace

Database::Schema schema() {
  return {.room = "remote",
          .steps = {firstStep(), {"ALTER TABLE remote_accepted_commands ADD COLUMN untold TEXT NOT NULL DEFAULT ''"}}};
}

}  // namespace pelora::remote

#include "remote/host/schema.h"

namespace pelora::remote {

namespace {

// An empty service is that of whoever signs in first: earlier files don't tell.
constexpr std::string_view outbox =
    R"(CREATE TABLE IF NOT EXISTS remote_assistant_terminal_outbox (
         event_id TEXT PRIMARY KEY, session_id INTEGER NOT NULL, host_id INTEGER NOT NULL,
         command_json TEXT NOT NULL, event_json TEXT NOT NULL, terminal_state TEXT NOT NULL,
         created_at TEXT NOT NULL, next_attempt_at TEXT NOT NULL, last_attempt_at TEXT,
         attempt_count INTEGER NOT NULL DEFAULT 0, last_error TEXT,
         delivery_status TEXT NOT NULL DEFAULT 'pending', delivered_at TEXT, retain_until TEXT,
         service TEXT NOT NULL DEFAULT '', tenant_id INTEGER NOT NULL DEFAULT 0, user_id INTEGER NOT NULL DEFAULT 0,
         UNIQUE (service, session_id)))";

// In earlier files a session is that of any service, and the first of them tell of no delivery.
Result<> renewOutbox(Database::Transaction& transaction) {
  std::optional<std::int64_t> found;
  TRY(transaction.read({R"(SELECT 1 FROM sqlite_schema WHERE name = 'remote_assistant_terminal_outbox'
                             AND sql NOT LIKE '%UNIQUE (service, session_id)%')"},
                       into(found, numberOf(0))));
  if (!found) return {};
  constexpr auto table = "remote_assistant_terminal_outbox";
  TRY(transaction.addColumn(table, "delivery_status", "TEXT NOT NULL DEFAULT 'pending'"));
  for (auto column : {"delivered_at", "retain_until", "service"}) TRY(transaction.addColumn(table, column, "TEXT"));
  for (auto column : {"tenant_id", "user_id"}) TRY(transaction.addColumn(table, column, "INTEGER"));
  TRY(transaction.run({"DROP INDEX IF EXISTS idx_remote_assistant_terminal_outbox_due"}));
  TRY(transaction.run({"ALTER TABLE remote_assistant_terminal_outbox RENAME TO earlier_outbox"}));
  TRY(transaction.run({outbox}));
  constexpr auto same =
      "event_id, session_id, host_id, command_json, event_json, terminal_state, created_at, next_attempt_at, "
      "last_attempt_at, attempt_count, last_error, delivery_status, delivered_at, retain_until";
  TRY(
      transaction.run({fmt::format("INSERT INTO {0} ({1}, service, tenant_id, user_id) "
                                   "SELECT {1}, ifnull(service, ''), ifnull(tenant_id, 0), ifnull(user_id, 0) "
                                   "FROM earlier_outbox",
                                   table, same)}));
  TRY(transaction.run({"DROP TABLE earlier_outbox"}));
  return {};
}

Result<> bringUpToDate(Database::Transaction& transaction) {
  TRY(renewOutbox(transaction));
  TRY(transaction.run({R"(CREATE INDEX IF NOT EXISTS idx_remote_assistant_terminal_outbox_due
                            ON remote_assistant_terminal_outbox (next_attempt_at, created_at))"}));
  // Each heartbeat looks for what is to be posted and cleared, however many rows wait or belong to others.
  TRY(transaction.run({R"(CREATE INDEX IF NOT EXISTS idx_remote_assistant_terminal_outbox_account
                            ON remote_assistant_terminal_outbox
                               (service, tenant_id, user_id, delivery_status, next_attempt_at, created_at))"}));
  TRY(transaction.run({R"(CREATE INDEX IF NOT EXISTS idx_remote_assistant_terminal_outbox_settled
                            ON remote_assistant_terminal_outbox (next_attempt_at, retain_until)
                            WHERE delivery_status <> 'pending')"}));
  return {};
}

}  // namespace

Database::Schema schema() {
  return {.statements = {outbox,
                         R"(CREATE TABLE IF NOT EXISTS remote_accepted_commands (
                              service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL,
                              command_id INTEGER NOT NULL, host_id INTEGER NOT NULL, session_id INTEGER NOT NULL,
                              envelope_id TEXT NOT NULL, digest TEXT NOT NULL, expires_at TEXT NOT NULL,
                              operation TEXT NOT NULL, run_id TEXT NOT NULL, event_id TEXT NOT NULL,
                              PRIMARY KEY (service, command_id)))"},
          .migrate = bringUpToDate};
}

}  // namespace pelora::remote

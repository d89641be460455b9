#include "runtime/store.h"

namespace pelora::runtime {

namespace {

Database::Step firstTables() {
  return {
      // An audit is the record of a single call. Nobody goes on with it after a restart. Up to its
      // packed_sequence, pieces of answers that follow one another share a row.
      R"(CREATE TABLE IF NOT EXISTS ai_runtime_sessions (
           row_id INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
           service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL,
           logical_conversation_id TEXT NOT NULL, client_request_id TEXT NOT NULL, audit INTEGER NOT NULL,
           feature TEXT NOT NULL, surface TEXT NOT NULL, data_policy TEXT NOT NULL,
           resource_type TEXT NOT NULL, resource_ref TEXT NOT NULL,
           synced_sequence INTEGER NOT NULL DEFAULT 0, packed_sequence INTEGER NOT NULL DEFAULT 0,
           created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
           UNIQUE (service, tenant_id, user_id, logical_conversation_id)))",

      // The last one of a session is its active one, and the only one that isn't closed.
      R"(CREATE TABLE IF NOT EXISTS ai_runtime_segments (
           row_id INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
           session INTEGER NOT NULL REFERENCES ai_runtime_sessions ON DELETE CASCADE,
           provider_instance_id TEXT NOT NULL, model TEXT NOT NULL, permission_posture TEXT NOT NULL,
           tool_profile TEXT NOT NULL, transition_client_request_id TEXT NOT NULL, native_ref BLOB,
           created_at TEXT NOT NULL, closed_at TEXT))",
      R"(CREATE INDEX IF NOT EXISTS ai_runtime_segments_of_session ON ai_runtime_segments (session))",

      // `bridge` is the process that works on the turn.
      R"(CREATE TABLE IF NOT EXISTS ai_runtime_turns (
           session INTEGER NOT NULL REFERENCES ai_runtime_sessions ON DELETE CASCADE,
           request_id TEXT NOT NULL, segment INTEGER NOT NULL, status TEXT NOT NULL DEFAULT 'running',
           effect_started INTEGER NOT NULL DEFAULT 0, request TEXT,
           first_sequence INTEGER NOT NULL DEFAULT 0, last_sequence INTEGER NOT NULL DEFAULT 0,
           recoveries INTEGER NOT NULL DEFAULT 0, bridge TEXT NOT NULL,
           started_at TEXT NOT NULL, finished_at TEXT, stopped INTEGER NOT NULL DEFAULT 0,
           PRIMARY KEY (session, request_id)))",
      R"(CREATE UNIQUE INDEX IF NOT EXISTS ai_runtime_running_turns ON ai_runtime_turns (segment)
           WHERE status = 'running')",

      // occurred_at counts nanoseconds from 1970 on. Adapters use an event id again in later turns: the
      // time tells these apart, and whoever reads a `renamed` one gets an id that occurs only once.
      R"(CREATE TABLE IF NOT EXISTS ai_runtime_events (
           session INTEGER NOT NULL REFERENCES ai_runtime_sessions ON DELETE CASCADE,
           sequence INTEGER NOT NULL, segment INTEGER NOT NULL, event_id TEXT NOT NULL,
           renamed INTEGER NOT NULL, occurred_at INTEGER NOT NULL, kind TEXT NOT NULL, data TEXT NOT NULL,
           PRIMARY KEY (session, sequence), UNIQUE (session, event_id, occurred_at)) WITHOUT ROWID)",
      // Only earlier releases read by this one, and fail without it.
      R"(CREATE INDEX IF NOT EXISTS ai_runtime_messages ON ai_runtime_events (session, sequence)
           WHERE kind = 'message.completed')",

      // What turns ask the user.
      R"(CREATE TABLE IF NOT EXISTS ai_runtime_requests (
           session INTEGER NOT NULL REFERENCES ai_runtime_sessions ON DELETE CASCADE,
           segment INTEGER NOT NULL, request_id TEXT NOT NULL, turn TEXT NOT NULL, kind TEXT NOT NULL,
           subject TEXT NOT NULL, supports_session INTEGER NOT NULL, state TEXT NOT NULL,
           requested_sequence INTEGER NOT NULL, resolved_sequence INTEGER,
           PRIMARY KEY (session, segment, request_id)) WITHOUT ROWID)",
  };
}

}  // namespace

Database::Schema schema() { return {.room = "runtime", .steps = {firstTables()}}; }

Result<std::string> loadOrCreateKey(const Config& config) {
  auto file = config.dataFolder() / "ai-runtime.key";
  auto key = pelora::loadOrCreateKey(file, "AI runtime key");
  if (key || !key.error().is(damagedKey)) return key;
  // Without the old one agents only begin new sessions, and are told what was said before.
  TRY(files::remove(file));
  return pelora::loadOrCreateKey(file, "AI runtime key");
}

}  // namespace pelora::runtime

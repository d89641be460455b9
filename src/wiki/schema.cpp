#include "wiki/schema.h"

namespace pelora::wiki {

Database::Schema schema() {
  return {
      .statements =
          {
              // What the cloud configures, as received: one row each.
              R"(CREATE TABLE IF NOT EXISTS system_prompt_cache (
                   id INTEGER PRIMARY KEY CHECK (id = 1), version INTEGER, body TEXT, cached_at TEXT))",
              R"(CREATE TABLE IF NOT EXISTS permission_ruleset_cache (
                   id INTEGER PRIMARY KEY CHECK (id = 1), version INTEGER, body TEXT, cached_at TEXT))",
              R"(CREATE TABLE IF NOT EXISTS synced_tools_cache (
                   id INTEGER PRIMARY KEY CHECK (id = 1), version INTEGER, body TEXT, cached_at TEXT))",

              R"(CREATE TABLE IF NOT EXISTS pending_messages (
                   id INTEGER PRIMARY KEY AUTOINCREMENT, conversation_id TEXT NOT NULL, role TEXT NOT NULL,
                   content TEXT NOT NULL, model TEXT, client_msg_id TEXT, created_at TEXT NOT NULL))",

              R"(CREATE TABLE IF NOT EXISTS remote_assistant_terminal_outbox (
                   event_id TEXT PRIMARY KEY, session_id INTEGER NOT NULL, host_id INTEGER NOT NULL,
                   command_json TEXT NOT NULL, event_json TEXT NOT NULL, terminal_state TEXT NOT NULL,
                   created_at TEXT NOT NULL, next_attempt_at TEXT NOT NULL, last_attempt_at TEXT,
                   attempt_count INTEGER NOT NULL DEFAULT 0, last_error TEXT,
                   delivery_status TEXT NOT NULL DEFAULT 'pending', delivered_at TEXT, retain_until TEXT,
                   UNIQUE (session_id)))",
              R"(CREATE INDEX IF NOT EXISTS idx_remote_assistant_terminal_outbox_due
                   ON remote_assistant_terminal_outbox (next_attempt_at, created_at))",

              // The long texts stand last, so that looking at the other columns reads one page. row_id
              // is what the full-text index refers to; an unnamed one could change.
              R"(CREATE TABLE IF NOT EXISTS documents (
                   row_id INTEGER PRIMARY KEY, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL,
                   id INTEGER NOT NULL, space_id INTEGER, archived INTEGER NOT NULL, created_by INTEGER,
                   created_at TEXT, updated_at TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL,
                   body_text TEXT NOT NULL, body TEXT NOT NULL,
                   embedded_text TEXT AS (title || char(10) || substr(body_text, 1, 1200)),
                   UNIQUE (tenant_id, user_id, id)))",
              // Lists and counts are answered from this index alone.
              R"(CREATE INDEX IF NOT EXISTS documents_by_time ON documents
                   (tenant_id, user_id, archived, updated_at, space_id, created_by, created_at))",
              R"(CREATE INDEX IF NOT EXISTS documents_by_space ON documents
                   (tenant_id, user_id, archived, space_id, updated_at))",

              // People search while they type: short beginnings of words have lists of their own.
              R"(CREATE VIRTUAL TABLE IF NOT EXISTS documents_fts USING fts5 (
                   title, body_text, content='documents', content_rowid='row_id', tokenize='porter unicode61',
                   prefix='1 2 3'))",
              R"(CREATE TRIGGER IF NOT EXISTS documents_added AFTER INSERT ON documents BEGIN
                   INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
                 END)",
              R"(CREATE TRIGGER IF NOT EXISTS documents_removed AFTER DELETE ON documents BEGIN
                   INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
                     VALUES ('delete', old.row_id, old.title, old.body_text);
                 END)",
              R"(CREATE TRIGGER IF NOT EXISTS documents_changed AFTER UPDATE ON documents
                   WHEN old.title <> new.title OR old.body_text <> new.body_text BEGIN
                   INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
                     VALUES ('delete', old.row_id, old.title, old.body_text);
                   INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
                   DELETE FROM document_embeddings
                     WHERE row_id = new.row_id AND old.embedded_text <> new.embedded_text;
                 END)",

              R"(CREATE TABLE IF NOT EXISTS spaces (
                   tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, id INTEGER NOT NULL, name TEXT NOT NULL,
                   slug TEXT NOT NULL, PRIMARY KEY (tenant_id, user_id, id)))",

              // The meaning of each embedded_text; one of an earlier text is never kept.
              R"(CREATE TABLE IF NOT EXISTS document_embeddings (
                   row_id INTEGER PRIMARY KEY REFERENCES documents (row_id) ON DELETE CASCADE, model TEXT NOT NULL,
                   vector BLOB NOT NULL))",
          },
      .migrate = ensureRemoteAssistantTerminalOutboxColumns,
  };
}

Result<> ensureRemoteAssistantTerminalOutboxColumns(Database::Transaction& transaction) {
  constexpr auto table = "remote_assistant_terminal_outbox";
  TRY(transaction.addColumn(table, "delivery_status", "TEXT NOT NULL DEFAULT 'pending'"));
  TRY(transaction.addColumn(table, "delivered_at", "TEXT"));
  TRY(transaction.addColumn(table, "retain_until", "TEXT"));
  return {};
}

}  // namespace pelora::wiki

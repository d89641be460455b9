#include "wiki/schema.h"

#include "wiki/wanted_words.h"

namespace pelora::wiki {

namespace {

// Copies of what the service has, for each account that has signed in here.
constexpr std::string_view copiedTables[] = {
    "document_embeddings",      "documents_fts",     "document_titles", "documents",
    "document_copies",          "document_lists",    "spaces",          "system_prompt_cache",
    "permission_ruleset_cache", "synced_tools_cache"};

constexpr std::string_view copies[] = {
    // The long texts stand last, so that looking at the other columns reads one page. row_id is what the
    // full-text index refers to; an unnamed one could change. `change` is the number of its last change.
    R"(CREATE TABLE IF NOT EXISTS documents (
         row_id INTEGER PRIMARY KEY, service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL,
         id INTEGER NOT NULL, change INTEGER NOT NULL, space_id INTEGER, archived INTEGER NOT NULL,
         created_by INTEGER, created_at TEXT, updated_at TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL,
         body_text TEXT NOT NULL, body TEXT NOT NULL,
         embedded_text TEXT AS (title || char(10) || substr(body_text, 1, 1200)),
         UNIQUE (service, tenant_id, user_id, id)))",
    // Lists and counts are answered from this index alone.
    R"(CREATE INDEX IF NOT EXISTS documents_by_time ON documents
         (service, tenant_id, user_id, archived, updated_at, space_id, created_by, created_at))",
    R"(CREATE INDEX IF NOT EXISTS documents_by_space ON documents
         (service, tenant_id, user_id, archived, space_id, updated_at))",
    // How often documents were changed, by any process. Shows what is newer than a list that was asked for.
    R"(CREATE TABLE IF NOT EXISTS document_changes (id INTEGER PRIMARY KEY CHECK (id = 1), count INTEGER NOT NULL))",
    // The accounts with copies of their documents, whether all of them have arrived once, which stay as they were, and
    // since when the service has lacked many.
    R"(CREATE TABLE IF NOT EXISTS document_copies (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, complete INTEGER NOT NULL,
         left_out TEXT, missing_since TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
    // What the service calls the list that a copy is the same as, while the last change is still this one.
    R"(CREATE TABLE IF NOT EXISTS document_lists (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, tag TEXT NOT NULL,
         change INTEGER NOT NULL, PRIMARY KEY (service, tenant_id, user_id)))",

    // People search while they type: short beginnings of words have lists of their own.
    R"(CREATE VIRTUAL TABLE IF NOT EXISTS documents_fts USING fts5 (
         title, body_text, content='documents', content_rowid='row_id', prefix='1 2 3',
         tokenize='porter anyscript unicode61 remove_diacritics 0'))",
    R"(CREATE TRIGGER IF NOT EXISTS documents_added AFTER INSERT ON documents BEGIN
         INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
       END)",
    // After damage the index is empty and gets its rows back one by one; it must not forget what it doesn't know.
    R"(CREATE TRIGGER IF NOT EXISTS documents_removed AFTER DELETE ON documents
         WHEN EXISTS (SELECT 1 FROM documents_fts_docsize WHERE id = old.row_id) BEGIN
         INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
           VALUES ('delete', old.row_id, old.title, old.body_text);
       END)",
    R"(CREATE TRIGGER IF NOT EXISTS documents_changed AFTER UPDATE ON documents
         WHEN (old.title <> new.title OR old.body_text <> new.body_text)
           AND EXISTS (SELECT 1 FROM documents_fts_docsize WHERE id = old.row_id) BEGIN
         INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
           VALUES ('delete', old.row_id, old.title, old.body_text);
         INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
       END)",
    R"(CREATE TRIGGER IF NOT EXISTS documents_reworded AFTER UPDATE ON documents
         WHEN old.embedded_text <> new.embedded_text BEGIN
         DELETE FROM document_embeddings WHERE row_id = new.row_id;
       END)",
    // The meaning of each embedded_text; one of an earlier text is never kept.
    R"(CREATE TABLE IF NOT EXISTS document_embeddings (
         row_id INTEGER PRIMARY KEY REFERENCES documents (row_id) ON DELETE CASCADE, model TEXT NOT NULL,
         vector BLOB NOT NULL))",

    R"(CREATE TABLE IF NOT EXISTS spaces (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, id INTEGER NOT NULL,
         name TEXT NOT NULL, slug TEXT NOT NULL, PRIMARY KEY (service, tenant_id, user_id, id)))",

    // What the cloud configures, as received.
    R"(CREATE TABLE IF NOT EXISTS system_prompt_cache (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, version INTEGER, body TEXT,
         cached_at TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
    R"(CREATE TABLE IF NOT EXISTS permission_ruleset_cache (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, version INTEGER, body TEXT,
         cached_at TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
    R"(CREATE TABLE IF NOT EXISTS synced_tools_cache (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, version INTEGER, body TEXT,
         cached_at TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
};

// People know pages by their titles. These have an index of their own, in which the words of all texts don't stand in
// the way.
Result<> makeTitleIndex(Database::Transaction& transaction) {
  std::optional<std::int64_t> known;
  TRY(transaction.read({"SELECT 1 FROM sqlite_schema WHERE name = 'document_titles'"}, into(known, numberOf(0))));
  auto titleOf = [](std::string_view row) { return fmt::format("{}.title || ' {}'", row, titleEnd); };
  auto add = fmt::format("INSERT INTO document_titles (rowid, title) VALUES (new.row_id, {});", titleOf("new"));
  auto remove = fmt::format(
      "INSERT INTO document_titles (document_titles, rowid, title) VALUES ('delete', old.row_id, {});", titleOf("old"));
  const std::string statements[] = {
      fmt::format("CREATE VIEW IF NOT EXISTS whole_titles AS SELECT row_id, {} AS title FROM documents",
                  titleOf("documents")),
      R"(CREATE VIRTUAL TABLE IF NOT EXISTS document_titles USING fts5 (
           title, content='whole_titles', content_rowid='row_id', prefix='1 2 3',
           tokenize='porter anyscript unicode61 remove_diacritics 0'))",
      "CREATE VIRTUAL TABLE IF NOT EXISTS title_words USING fts5vocab (document_titles, row)",
      fmt::format("CREATE TRIGGER IF NOT EXISTS title_added AFTER INSERT ON documents BEGIN {} END", add),
      fmt::format("CREATE TRIGGER IF NOT EXISTS title_removed AFTER DELETE ON documents BEGIN {} END", remove),
      fmt::format(R"(CREATE TRIGGER IF NOT EXISTS title_changed AFTER UPDATE ON documents
                       WHEN old.title <> new.title BEGIN {} {} END)",
                  remove, add),
  };
  for (const auto& statement : statements) TRY(transaction.run({statement}));
  if (!known) TRY(transaction.run({"INSERT INTO document_titles (document_titles) VALUES ('rebuild')"}));
  return {};
}

// Earlier tables lack the service that their rows are of. The next synchronisation fills new ones.
Result<> dropEarlierCopies(Database::Transaction& transaction) {
  std::vector<std::string> earlier;
  TRY(transaction.read({R"(SELECT name FROM sqlite_schema AS copy
                           WHERE name IN ('documents', 'system_prompt_cache', 'permission_ruleset_cache',
                                          'synced_tools_cache')
                             AND NOT EXISTS (SELECT 1 FROM pragma_table_info(copy.name) WHERE name = 'service'))"},
                       into(earlier, textOf(0))));
  if (text::isOneOf("documents", earlier)) earlier.assign(std::begin(copiedTables), std::end(copiedTables));
  for (const auto& table : earlier) TRY(transaction.run({"DROP TABLE IF EXISTS " + table}));
  return {};
}

// They didn't check whether the index has the document.
Result<> dropEarlierTriggers(Database::Transaction& transaction) {
  std::vector<std::string> earlier;
  TRY(transaction.read({R"(SELECT name FROM sqlite_schema
                           WHERE type = 'trigger' AND name IN ('documents_removed', 'documents_changed')
                             AND sql NOT LIKE '%docsize%')"},
                       into(earlier, textOf(0))));
  for (const auto& trigger : earlier) TRY(transaction.run({"DROP TRIGGER " + trigger}));
  return {};
}

// Earlier ones found words of scripts without blanks only at the beginning of a sentence, and "Straße" or "Wrocław"
// only where they were typed like this. The documents are added anew, as after damage.
Result<> dropOtherIndexes(Database::Transaction& transaction) {
  std::vector<std::string> earlier;
  TRY(transaction.read({R"(SELECT name FROM sqlite_schema WHERE name IN ('documents_fts', 'document_titles')
                             AND sql NOT LIKE '% USING fts5 %''porter anyscript unicode61 remove_diacritics 0''%')"},
                       into(earlier, textOf(0))));
  for (const auto& index : earlier) TRY(transaction.run({"DROP TABLE " + index}));
  return {};
}

// The account under which a waiting message is sent. Null, as in earlier files: whichever signs in first.
Result<> addAccountColumns(Database::Transaction& transaction) {
  TRY(transaction.addColumn("pending_messages", "service", "TEXT"));
  TRY(transaction.addColumn("pending_messages", "tenant_id", "INTEGER"));
  return transaction.addColumn("pending_messages", "user_id", "INTEGER");
}

Result<> bringUpToDate(Database::Transaction& transaction) {
  TRY(addAccountColumns(transaction));
  TRY(dropEarlierCopies(transaction));
  TRY(dropEarlierTriggers(transaction));
  TRY(dropOtherIndexes(transaction));
  for (auto statement : copies) TRY(transaction.run({statement}));
  TRY(transaction.addColumn("document_copies", "left_out", "TEXT"));  // earlier files have neither
  TRY(transaction.addColumn("document_copies", "missing_since", "TEXT"));
  return makeTitleIndex(transaction);
}

}  // namespace

Database::Schema schema() {
  return {
      .statements =
          {
              R"(CREATE TABLE IF NOT EXISTS pending_messages (
                   id INTEGER PRIMARY KEY AUTOINCREMENT, conversation_id TEXT NOT NULL, role TEXT NOT NULL,
                   content TEXT NOT NULL, model TEXT, client_msg_id TEXT, created_at TEXT NOT NULL))",
          },
      .migrate = bringUpToDate,
      .copies = {std::begin(copiedTables), std::end(copiedTables)},
      .refilled = {"documents_fts"},
  };
}

}  // namespace pelora::wiki

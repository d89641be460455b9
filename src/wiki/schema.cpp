#include "wiki/schema.h"

#include "wiki/wanted_words.h"

namespace pelora::wiki {

namespace {

// Copies of what the service has, for each account that has signed in here. A later step's stand in a list of its own.
constexpr std::string_view copiedTables[] = {
    "document_embeddings", "documents_fts",  "title_words", "document_titles",     "documents",
    "document_copies",     "document_lists", "spaces",      "system_prompt_cache", "permission_ruleset_cache",
    "synced_tools_cache"};

// The account is the one under which a waiting message is sent. Null: whichever signs in first.
constexpr auto messages =
    R"(CREATE TABLE IF NOT EXISTS pending_messages (
         id INTEGER PRIMARY KEY AUTOINCREMENT, conversation_id TEXT NOT NULL, role TEXT NOT NULL, content TEXT NOT NULL,
         model TEXT, client_msg_id TEXT, created_at TEXT NOT NULL, service TEXT, tenant_id INTEGER, user_id INTEGER))";

Database::Step firstMessages() {
  return {
      messages,
      // The earliest one has no accounts.
      "ALTER TABLE pending_messages RENAME TO earlier",
      messages,
      R"(INSERT INTO pending_messages
           SELECT * FROM earlier NATURAL LEFT JOIN (SELECT NULL AS service, NULL AS tenant_id, NULL AS user_id))",
      "DROP TABLE earlier",
  };
}

constexpr std::string_view tables[] = {
    // The long texts stand last, so that looking at the other columns reads one page. row_id is what the
    // full-text index refers to; an unnamed one could change. `change` is the number of its last change.
    R"(CREATE TABLE documents (
         row_id INTEGER PRIMARY KEY, service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL,
         id INTEGER NOT NULL, change INTEGER NOT NULL, space_id INTEGER, archived INTEGER NOT NULL,
         created_by INTEGER, created_at TEXT, updated_at TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL,
         body_text TEXT NOT NULL, body TEXT NOT NULL,
         embedded_text TEXT AS (title || char(10) || substr(body_text, 1, 1200)),
         UNIQUE (service, tenant_id, user_id, id)))",
    // Lists and counts are answered from this index alone.
    R"(CREATE INDEX documents_by_time ON documents
         (service, tenant_id, user_id, archived, updated_at, space_id, created_by, created_at))",
    R"(CREATE INDEX documents_by_space ON documents
         (service, tenant_id, user_id, archived, space_id, updated_at))",
    // How often documents were changed, by any process. Shows what is newer than a list that was asked for.
    R"(CREATE TABLE IF NOT EXISTS document_changes (id INTEGER PRIMARY KEY CHECK (id = 1), count INTEGER NOT NULL))",
    // Another process may be filling the tables that these replace, and must not take them for whole.
    "UPDATE document_changes SET count = count + 1",
    // The accounts with copies of their documents, whether all of them have arrived once, which stay as they were, and
    // since when the service has lacked many.
    R"(CREATE TABLE document_copies (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, complete INTEGER NOT NULL,
         left_out TEXT, missing_since TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
    // What the service calls the list that a copy is the same as, while the last change is still this one.
    R"(CREATE TABLE document_lists (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, tag TEXT NOT NULL,
         change INTEGER NOT NULL, PRIMARY KEY (service, tenant_id, user_id)))",

    // People search while they type: short beginnings of words have lists of their own.
    R"(CREATE VIRTUAL TABLE documents_fts USING fts5 (
         title, body_text, content='documents', content_rowid='row_id', prefix='1 2 3',
         tokenize='porter anyscript unicode61 remove_diacritics 0'))",
    R"(CREATE TRIGGER documents_added AFTER INSERT ON documents BEGIN
         INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
       END)",
    // After damage the index is empty and gets its rows back one by one; it must not forget what it doesn't know.
    R"(CREATE TRIGGER documents_removed AFTER DELETE ON documents
         WHEN EXISTS (SELECT 1 FROM documents_fts_docsize WHERE id = old.row_id) BEGIN
         INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
           VALUES ('delete', old.row_id, old.title, old.body_text);
       END)",
    R"(CREATE TRIGGER documents_changed AFTER UPDATE ON documents
         WHEN (old.title <> new.title OR old.body_text <> new.body_text)
           AND EXISTS (SELECT 1 FROM documents_fts_docsize WHERE id = old.row_id) BEGIN
         INSERT INTO documents_fts (documents_fts, rowid, title, body_text)
           VALUES ('delete', old.row_id, old.title, old.body_text);
         INSERT INTO documents_fts (rowid, title, body_text) VALUES (new.row_id, new.title, new.body_text);
       END)",
    R"(CREATE TRIGGER documents_reworded AFTER UPDATE ON documents
         WHEN old.embedded_text <> new.embedded_text BEGIN
         DELETE FROM document_embeddings WHERE row_id = new.row_id;
       END)",
    // The meaning of each embedded_text; one of an earlier text is never kept.
    R"(CREATE TABLE document_embeddings (
         row_id INTEGER PRIMARY KEY REFERENCES documents (row_id) ON DELETE CASCADE, model TEXT NOT NULL,
         vector BLOB NOT NULL))",

    R"(CREATE TABLE spaces (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, id INTEGER NOT NULL,
         name TEXT NOT NULL, slug TEXT NOT NULL, PRIMARY KEY (service, tenant_id, user_id, id)))",
};

// People know pages by their titles. These have an index of their own, in which the words of all texts don't stand in
// the way.
std::vector<std::string> titleIndex() {
  auto titleOf = [](std::string_view row) { return fmt::format("{}.title || ' {}'", row, titleEnd); };
  auto add = fmt::format("INSERT INTO document_titles (rowid, title) VALUES (new.row_id, {});", titleOf("new"));
  auto remove = fmt::format(
      "INSERT INTO document_titles (document_titles, rowid, title) VALUES ('delete', old.row_id, {});", titleOf("old"));
  return {
      fmt::format("CREATE VIEW whole_titles AS SELECT row_id, {} AS title FROM documents", titleOf("documents")),
      R"(CREATE VIRTUAL TABLE document_titles USING fts5 (
           title, content='whole_titles', content_rowid='row_id', prefix='1 2 3',
           tokenize='porter anyscript unicode61 remove_diacritics 0'))",
      "CREATE VIRTUAL TABLE title_words USING fts5vocab (document_titles, row)",
      fmt::format("CREATE TRIGGER title_added AFTER INSERT ON documents BEGIN {} END", add),
      fmt::format("CREATE TRIGGER title_removed AFTER DELETE ON documents BEGIN {} END", remove),
      fmt::format("CREATE TRIGGER title_changed AFTER UPDATE ON documents WHEN old.title <> new.title BEGIN {} {} END",
                  remove, add),
  };
}

Database::Step firstCopies() {
  // Copies in files without numbers can be of any form. The next synchronisation fills new ones.
  Database::Step statements = {"DROP VIEW IF EXISTS whole_titles"};
  for (auto table : copiedTables) statements.push_back(fmt::format("DROP TABLE IF EXISTS {}", table));
  statements.insert(statements.end(), std::begin(tables), std::end(tables));
  // What the cloud configures, as received.
  for (auto table : {"system_prompt_cache", "permission_ruleset_cache", "synced_tools_cache"}) {
    statements.push_back(fmt::format(R"(CREATE TABLE {} (
         service TEXT NOT NULL, tenant_id INTEGER NOT NULL, user_id INTEGER NOT NULL, version INTEGER, body TEXT,
         cached_at TEXT, PRIMARY KEY (service, tenant_id, user_id)))",
                                     table));
  }
  for (auto& statement : titleIndex()) statements.push_back(std::move(statement));
  return statements;
}

// Earlier releases left out whom a document mentions. Its text is read anew up to this row; see prepareSearch().
Database::Step unreadMentions() {
  return {"CREATE TABLE IF NOT EXISTS unread_mentions (last_row INTEGER NOT NULL)",
          "INSERT INTO unread_mentions SELECT row_id FROM documents ORDER BY row_id DESC LIMIT 1"};
}

// Earlier releases took words apart at their marks, and knew no other widths of letters.
Database::Step otherWords() {
  return {"INSERT INTO documents_fts (documents_fts) VALUES ('delete-all')",  // see prepareSearch()
          "INSERT INTO document_titles (document_titles) VALUES ('rebuild')"};
}

// An agent's program of another release may have filled the indexes by rules of its own; see SearchRules.
Database::Step searchByNamedRules() {
  return {
      "DROP TABLE documents_fts",  // filled by prepareSearch()
      R"(CREATE VIRTUAL TABLE documents_fts USING fts5 (
           title, body_text, content='documents', content_rowid='row_id', prefix='1 2 3',
           tokenize='porter_2 anyscript_2 unicode61 remove_diacritics 0'))",
      "DROP TABLE document_titles",
      R"(CREATE VIRTUAL TABLE document_titles USING fts5 (
           title, content='whole_titles', content_rowid='row_id', prefix='1 2 3',
           tokenize='porter_2 anyscript_2 unicode61 remove_diacritics 0'))",
      "INSERT INTO document_titles (document_titles) VALUES ('rebuild')",
  };
}

}  // namespace

Database::Schema schema() {
  std::vector<std::string_view> copies(std::begin(copiedTables), std::end(copiedTables));
  copies.insert(copies.end(), {"whole_titles", "unread_mentions"});
  return {.room = "wiki",
          .steps = {firstMessages()},
          .copies = std::move(copies),
          .copySteps = {firstCopies(), unreadMentions(), otherWords(), searchByNamedRules()},
          .refilled = {"documents_fts"}};
}

}  // namespace pelora::wiki

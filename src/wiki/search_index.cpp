#include "wiki/search_index.h"

#include "markup/editor_text.h"

namespace pelora::wiki {

namespace {

constexpr auto pause = 50ms;  // other processes look that often whether they may write

// What comes after the first document that it has, it has as well: rows are only added at the end.
Result<bool> hasAllDocuments(Database& database, const Context& context) {
  constexpr auto ask = "SELECT (SELECT min(row_id) FROM documents) IS (SELECT min(id) FROM documents_fts_docsize)";
  std::optional<std::int64_t> all;
  TRY(database.read(context, {ask}, into(all, numberOf(0))));
  return all == 1;
}

Result<> addDocuments(Database& database, const Context& context) {
  constexpr auto addSome = R"(
      INSERT INTO documents_fts (rowid, title, body_text)
        SELECT row_id, title, body_text FROM documents
        WHERE row_id IN (SELECT row_id FROM documents
                         WHERE row_id < coalesce((SELECT min(id) FROM documents_fts_docsize), 9223372036854775807)
                         ORDER BY row_id DESC LIMIT 500)
        ORDER BY row_id)";  // the index takes growing numbers faster
  while (!TRY(hasAllDocuments(database, context))) {
    bool isStuck = TRY(database.run(context, {addSome})) == 0 && !TRY(hasAllDocuments(database, context));
    if (isStuck) return fail("the first documents can't be added");
    TRY(context.sleep(pause));
  }
  return {};
}

Result<std::optional<std::int64_t>> lastUnread(Database& database, const Context& context) {
  std::optional<std::int64_t> row;
  TRY(database.read(context, {"SELECT last_row FROM unread_mentions"}, into(row, numberOf(0))));
  return row;
}

Result<> readMentions(Database& database, const Context& context) {
  struct Mentioning {
    std::int64_t row, change;
    std::string text;
  };
  constexpr int most = 200;
  while (auto last = TRY(lastUnread(database, context))) {
    const Query some = {R"(SELECT row_id, change, body FROM documents
                           WHERE row_id <= ? AND instr(body, '"mention"') > 0 ORDER BY row_id DESC LIMIT ?)",
                        {*last, most}};
    std::vector<Mentioning> documents;
    TRY(database.read(context, some, into(documents, [](const Row& row) {
                        return Mentioning{row.number(0), row.number(1), markup::editorText(row.view(2))};
                      })));
    TRY(database.transact(context, [&](auto& transaction) -> Result<> {
      for (const auto& [row, change, text] : documents) {
        TRY(transaction.run(
            {"UPDATE documents SET body_text = ? WHERE row_id = ? AND change = ?", {text, row, change}}));
      }
      if (documents.size() < most) return transaction.run({"DELETE FROM unread_mentions"}).map([](auto) {});
      return transaction.run({"UPDATE unread_mentions SET last_row = ?", {documents.back().row - 1}}).map([](auto) {});
    }));
    TRY(context.sleep(pause));
  }
  return {};
}

}  // namespace

Result<bool> isSearchPrepared(Database& database, const Context& context) {
  return TRY(hasAllDocuments(database, context)) && !TRY(lastUnread(database, context));
}

Result<> prepareSearch(Database& database, const Context& context) {
  TRY(addDocuments(database, context));
  return readMentions(database, context);
}

}  // namespace pelora::wiki

#include "wiki/search_index.h"

namespace pelora::wiki {

// What comes after the first document that it has, it has as well: rows are only added at the end.
Result<bool> hasAllDocuments(Database& database, const Context& context) {
  constexpr auto ask = "SELECT (SELECT min(row_id) FROM documents) IS (SELECT min(id) FROM documents_fts_docsize)";
  std::optional<std::int64_t> all;
  TRY(database.read(context, {ask}, into(all, numberOf(0))));
  return all == 1;
}

Result<> refillSearch(Database& database, const Context& context) {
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
    TRY(context.sleep(50ms));  // other processes look that often whether they may write
  }
  return {};
}

}  // namespace pelora::wiki

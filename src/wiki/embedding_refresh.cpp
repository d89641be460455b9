#include "wiki/embedding_refresh.h"

#include "base/text.h"
#include "wiki/packed_vector.h"

namespace pelora::wiki {

namespace {

constexpr int mostRefusals = 20;  // in a row; then the server counts as broken

// The last changed ones first: they are asked for most.
Result<std::vector<std::int64_t>> documentsWithout(Database& database, const Context& context, const Account& account,
                                                   const std::string& edition) {
  const Query query = {R"(SELECT d.row_id FROM documents d
                          LEFT JOIN document_embeddings e ON e.row_id = d.row_id AND e.model = ?
                          WHERE d.service = ? AND d.tenant_id = ? AND d.user_id = ? AND d.archived = 0
                            AND e.row_id IS NULL
                          ORDER BY d.updated_at DESC)",
                       {edition, account.service, account.tenantID, account.userID}};
  std::vector<std::int64_t> rows;
  TRY(database.read(context, query, into(rows, numberOf(0))));
  return rows;
}

// False when the document has changed or gone while its vector was made.
Result<bool> storeVector(Database& database, const Context& context, std::int64_t row, const std::string& text,
                         const std::string& edition, const std::string& vector) {
  const Query store = {R"(INSERT INTO document_embeddings (row_id, model, vector)
                          SELECT row_id, ?, ? FROM documents WHERE row_id = ? AND embedded_text = ?
                          ON CONFLICT DO UPDATE SET model = excluded.model, vector = excluded.vector)",
                       {edition, SQLBytes{vector}, row, text}};
  return TRY(database.run(context, store)) > 0;
}

}  // namespace

Result<> refreshVectors(Database& database, const Context& context, const Account& account, EmbeddingServer& server,
                        const std::string& model, VectorMemory& memory) {
  std::optional<EmbeddingServer::Address> address;
  int refusals = 0;
  auto edition = server.editionOf(model);
  for (auto row : TRY(documentsWithout(database, context, account, edition))) {
    std::optional<std::string> text;
    TRY(database.read(context, {"SELECT embedded_text FROM documents WHERE row_id = ?", {row}}, into(text, textOf(0))));
    if (!text || text::isBlank(*text)) continue;
    if (!address) address = TRY(server.ensureRunning(context, model));
    auto vector = embed(context, *address, model, *text);
    if (vector) {
      refusals = 0;
      auto packed = packVector(*vector);
      if (TRY(storeVector(database, context, row, *text, edition, packed))) memory.put(edition, row, std::move(packed));
    } else if (!vector.error().is(noVector) || ++refusals == mostRefusals) {
      return fail(vector.error());
    }
  }
  return {};
}

}  // namespace pelora::wiki

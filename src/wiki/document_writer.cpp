#include "wiki/document_writer.h"

#include <algorithm>

#include "base/times.h"
#include "markup/editor_text.h"

namespace pelora::wiki {

namespace {

// How much one transaction stores: a few tenths of a second's work.
constexpr std::size_t mostWaiting = 1000, mostWaitingBytes = 8 << 20;

// Stored times are compared as texts.
std::string storedTime(const std::string& text) {
  auto time = Time::parse(text);
  return time ? time->text() : text;
}

SQLValue nullIfEmpty(const std::string& text) { return text.empty() ? SQLValue(nullptr) : SQLValue(text); }

Result<> writeDocument(Database::Transaction& transaction, Account account, const Document& document,
                       std::string_view bodyText) {
  TRY(transaction.run({R"(INSERT INTO documents (tenant_id, user_id, id, space_id, archived, created_by, created_at,
                                                 updated_at, title, summary, body_text, body)
                          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
                          ON CONFLICT (tenant_id, user_id, id) DO UPDATE SET
                            space_id = excluded.space_id, archived = excluded.archived,
                            created_by = excluded.created_by, created_at = excluded.created_at,
                            updated_at = excluded.updated_at, title = excluded.title, summary = excluded.summary,
                            body_text = excluded.body_text, body = excluded.body)",
                       {account.tenantID, account.userID, document.id, document.spaceID, document.archived,
                        document.createdBy, nullIfEmpty(document.createdAt), document.updatedAt, document.title,
                        document.summary, bodyText, document.body}}));
  return {};
}

}  // namespace

Result<DocumentWriter> DocumentWriter::begin(Database& database, const Context& context, Account account) {
  DocumentWriter writer(database, context, account);
  const Query query = {"SELECT id FROM documents WHERE tenant_id = ? AND user_id = ? ORDER BY id",
                       {account.tenantID, account.userID}};
  TRY(database.read(context, query, into(writer.before_, numberOf(0))));
  return writer;
}

Result<> DocumentWriter::put(Document document) {
  document.createdAt = storedTime(document.createdAt);
  document.updatedAt = storedTime(document.updatedAt);
  put_.push_back(document.id);
  if (TRY(isStored(document))) return {};
  auto bodyText = markup::editorText(document.body);
  waitingBytes_ += document.body.size() + bodyText.size();
  waiting_.push_back({std::move(document), std::move(bodyText)});
  if (waiting_.size() < mostWaiting && waitingBytes_ < mostWaitingBytes) return {};
  return store();
}

Result<> DocumentWriter::store() { return write({}); }

Result<> DocumentWriter::finish() {
  std::sort(put_.begin(), put_.end());
  std::vector<std::int64_t> gone;
  std::set_difference(before_.begin(), before_.end(), put_.begin(), put_.end(), std::back_inserter(gone));
  return write(gone);
}

// Whether the document is there already and the same in everything.
Result<bool> DocumentWriter::isStored(const Document& document) const {
  if (!std::binary_search(before_.begin(), before_.end(), document.id)) return false;
  const Query query = {
      R"(SELECT 1 FROM documents
                          WHERE tenant_id = ? AND user_id = ? AND id = ? AND updated_at = ? AND archived = ?
                            AND space_id IS ? AND created_by IS ? AND created_at IS ? AND title = ? AND summary = ?
                            AND body = ?)",
      {account_.tenantID, account_.userID, document.id, document.updatedAt, document.archived, document.spaceID,
       document.createdBy, nullIfEmpty(document.createdAt), document.title, document.summary, document.body}};
  std::optional<std::int64_t> found;
  TRY(database_->read(context_, query, into(found, numberOf(0))));
  return found.has_value();
}

Result<> DocumentWriter::write(const std::vector<std::int64_t>& removed) {
  if (waiting_.empty() && removed.empty()) return {};
  TRY(database_->transact(context_, [&](auto& transaction) -> Result<> {
    for (const auto& [document, bodyText] : waiting_) {
      TRY(writeDocument(transaction, account_, document, bodyText));
    }
    for (auto id : removed) {
      TRY(transaction.run({"DELETE FROM documents WHERE tenant_id = ? AND user_id = ? AND id = ?",
                           {account_.tenantID, account_.userID, id}}));
    }
    return {};
  }));
  waiting_.clear();
  waitingBytes_ = 0;
  return {};
}

Result<> storeSpaces(Database& database, const Context& context, Account account, const std::vector<Space>& spaces) {
  return database.transact(context, [&](auto& transaction) -> Result<> {
    TRY(transaction.run(
        {"DELETE FROM spaces WHERE tenant_id = ? AND user_id = ?", {account.tenantID, account.userID}}));
    for (const auto& space : spaces) {
      TRY(transaction.run({R"(INSERT INTO spaces (tenant_id, user_id, id, name, slug) VALUES (?, ?, ?, ?, ?)
                              ON CONFLICT DO UPDATE SET name = excluded.name, slug = excluded.slug)",
                           {account.tenantID, account.userID, space.id, space.name, space.slug}}));
    }
    return {};
  });
}

}  // namespace pelora::wiki

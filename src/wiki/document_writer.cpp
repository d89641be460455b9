#include "wiki/document_writer.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/times.h"
#include "markup/editor_text.h"

namespace pelora::wiki {

namespace {

// How much one transaction stores: a few tenths of a second's work.
constexpr std::size_t mostWaiting = 1000, mostWaitingBytes = 8 << 20;
constexpr auto longestWait = 1s;  // people watch their first documents arrive

constexpr auto longestLoss = 1h;

struct Identity {
  std::int64_t id = 0;
  void members(auto&& json) { json("ID", id); }
};

struct ReceivedDocument {
  Document document;
  std::optional<std::string> body;

  void members(auto&& json) {
    json("ID", document.id);
    json("Title", document.title);
    json("Body", body);
    json("Summary", document.summary);
    json("SpaceID", document.spaceID);
    json("IsArchived", document.archived);
    json("CreatedByID", document.createdBy);
    json("CreatedAt", document.createdAt);
    json("UpdatedAt", document.updatedAt);
  }
};

// Stored times are compared as texts.
std::string storedTime(const std::string& text) {
  auto time = Time::parse(text);
  return time ? time->text() : text;
}

SQLValue nullIfEmpty(const std::string& text) { return text.empty() ? SQLValue(nullptr) : SQLValue(text); }

// The number of the change that this transaction makes.
Result<std::int64_t> nextChange(Database::Transaction& transaction) {
  std::optional<std::int64_t> number;
  TRY(transaction.read({R"(INSERT INTO document_changes (id, count) VALUES (1, 1)
                           ON CONFLICT DO UPDATE SET count = count + 1 RETURNING count)"},
                       into(number, numberOf(0))));
  return number.value_or(0);
}

Result<> writeDocument(Database::Transaction& transaction, const Account& account, std::int64_t change,
                       const Document& document) {
  TRY(transaction.run({R"(INSERT INTO documents (service, tenant_id, user_id, id, change, space_id, archived,
                                                 created_by, created_at, updated_at, title, summary, body_text, body)
                          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
                          ON CONFLICT (service, tenant_id, user_id, id) DO UPDATE SET
                            change = excluded.change, space_id = excluded.space_id, archived = excluded.archived,
                            created_by = excluded.created_by, created_at = excluded.created_at,
                            updated_at = excluded.updated_at, title = excluded.title, summary = excluded.summary,
                            body_text = excluded.body_text, body = excluded.body)",
                       {account.service, account.tenantID, account.userID, document.id, change, document.spaceID,
                        document.archived, document.createdBy, nullIfEmpty(document.createdAt), document.updatedAt,
                        document.title, document.summary, document.bodyText, document.body}}));
  return {};
}

}  // namespace

Result<Document> readDocument(std::string_view text) {
  auto read = json::decode<ReceivedDocument>(text);
  if (auto id = idOf(text); !read && id != 0) return fail("document {}: {}", id, read.error().text());
  auto received = TRY(std::move(read));
  if (received.document.id == 0) return fail("a document without an ID");
  if (!received.body) return fail("document {} came without its text", received.document.id);
  received.document.body = std::move(*received.body);
  return std::move(received.document);
}

std::int64_t idOf(std::string_view text) {
  if (auto identity = json::decode<Identity>(text)) return identity->id;
  static const RE2 beginning(R"(\s*\{\s*"ID"\s*:\s*(\d+))");
  re2::StringPiece rest(text);
  std::int64_t id = 0;
  RE2::Consume(&rest, beginning, &id);
  return id;
}

Result<DocumentWriter> DocumentWriter::begin(Database& database, const Context& context, const Account& account) {
  DocumentWriter writer(database, context, account);
  auto copy = TRY(copyOf(database, context, account));
  if (!copy) {
    TRY(database.run(context, {R"(INSERT INTO document_copies (service, tenant_id, user_id, complete)
                                  VALUES (?, ?, ?, 0) ON CONFLICT DO NOTHING)",
                               {account.service, account.tenantID, account.userID}}));
  }
  // Both of the same moment: what others store between two looks would count as older than it is.
  const Query before = {R"(SELECT NULL AS id, count FROM document_changes
                           UNION ALL SELECT id, 0 FROM documents WHERE service = ? AND tenant_id = ? AND user_id = ?
                           ORDER BY id)",
                        {account.service, account.tenantID, account.userID}};
  TRY(database.read(context, before, [&](const Row& row) {
    if (row.isNull(0)) writer.lastChange_ = row.number(1);
    if (!row.isNull(0)) writer.before_.push_back(row.number(0));
    return true;
  }));
  const Query tag = {
      "SELECT tag FROM document_lists WHERE service = ? AND tenant_id = ? AND user_id = ? AND change = ?",
      {account.service, account.tenantID, account.userID, writer.lastChange_}};
  TRY(database.read(context, tag, into(writer.tag_, textOf(0))));
  return writer;
}

Result<> DocumentWriter::put(Document document) {
  document.createdAt = storedTime(document.createdAt);
  document.updatedAt = storedTime(document.updatedAt);
  put_.push_back(document.id);
  if (TRY(isStored(document))) return {};
  document.bodyText = markup::editorText(document.body);
  waitingBytes_ += document.body.size() + document.bodyText.size();
  waiting_.push_back(std::move(document));
  bool goOn = waiting_.size() < mostWaiting && waitingBytes_ < mostWaitingBytes && Clock::now() - stored_ < longestWait;
  return goOn ? Result<>() : store();
}

void DocumentWriter::leaveOut(std::int64_t id, const Error& reason) {
  put_.push_back(id);
  if (!leftOut_.empty()) return void(++othersLeft_);
  leftOut_ = reason.text();
}

Result<> DocumentWriter::store() { return write({}); }

Result<> DocumentWriter::finish(std::string tag) {
  std::sort(put_.begin(), put_.end());
  std::vector<std::int64_t> gone;
  std::set_difference(before_.begin(), before_.end(), put_.begin(), put_.end(), std::back_inserter(gone));
  auto copy = TRY(copyOf(*database_, context_, account_));
  // A service that has lost its own data for a while must not take everything away from here.
  bool areMany = gone.size() > std::max<std::size_t>(10, before_.size() / 10);
  auto since = copy && copy->missingSince ? copy->missingSince : Time::now().wholeSecond();
  bool mayComeBack = areMany && Time::now() - since < longestLoss;
  if (mayComeBack) {
    leftOut_ = fmt::format("the service doesn't tell {} documents any more since {}; they go when that lasts",
                           gone.size(), since.text());
    gone.clear();
    tag.clear();
  }
  TRY(write(gone));
  if (othersLeft_ > 0) leftOut_ += fmt::format(", and {} more like it", othersLeft_);
  const Copy finished{true, leftOut_, mayComeBack ? since : Time()};
  bool isNews = (!tag.empty() && (tag != tag_ || ownChanges_ > 0)) || copy != finished;
  if (!isNews && database_->file() == file_) return {};  // most passes write nothing
  return transact([&](auto& transaction) -> Result<> {
    const auto& [service, tenantID, userID] = account_;
    TRY(transaction.run({R"(UPDATE document_copies SET complete = 1, left_out = ?, missing_since = ?
                            WHERE service = ? AND tenant_id = ? AND user_id = ?)",
                         {finished.leftOut, finished.missingSince, service, tenantID, userID}}));
    // Anybody else's change meanwhile has a higher number.
    TRY(transaction.run({"INSERT OR REPLACE INTO document_lists VALUES (?, ?, ?, ?, ?)",
                         {service, tenantID, userID, tag, lastChange_ + ownChanges_}}));
    // An index grows in parts, and a search looks for each word in all of them.
    return transaction.run({"INSERT INTO documents_fts (documents_fts, rank) VALUES ('merge', 4000)"}).map([](auto) {});
  });
}

// Whether the document is there already and the same in everything.
Result<bool> DocumentWriter::isStored(const Document& document) const {
  if (!wasThere(document.id)) return false;
  const Query query = {R"(SELECT 1 FROM documents
                          WHERE service = ? AND tenant_id = ? AND user_id = ? AND id = ? AND updated_at = ?
                            AND archived = ? AND space_id IS ? AND created_by IS ? AND created_at IS ? AND title = ?
                            AND summary = ? AND body = ?)",
                       {account_.service, account_.tenantID, account_.userID, document.id, document.updatedAt,
                        document.archived, document.spaceID, document.createdBy, nullIfEmpty(document.createdAt),
                        document.title, document.summary, document.body}};
  std::optional<std::int64_t> found;
  TRY(database_->read(context_, query, into(found, numberOf(0))));
  return found.has_value();
}

bool DocumentWriter::wasThere(std::int64_t id) const { return std::binary_search(before_.begin(), before_.end(), id); }

// Whether somebody else has stored or removed the document since begin().
Result<bool> DocumentWriter::isOutdated(Database::Transaction& transaction, std::int64_t id) const {
  std::optional<std::int64_t> change;
  TRY(transaction.read({"SELECT change FROM documents WHERE service = ? AND tenant_id = ? AND user_id = ? AND id = ?",
                        {account_.service, account_.tenantID, account_.userID, id}},
                       into(change, numberOf(0))));
  return change ? *change > lastChange_ : wasThere(id);
}

Result<> DocumentWriter::write(const std::vector<std::int64_t>& removed) {
  if (waiting_.empty() && removed.empty()) return {};
  TRY(transact([&](auto& transaction) -> Result<> {
    auto change = TRY(nextChange(transaction));
    for (const auto& document : waiting_) {
      if (TRY(isOutdated(transaction, document.id))) continue;
      TRY(writeDocument(transaction, account_, change, document));
    }
    for (auto id : removed) {
      TRY(transaction.run({R"(DELETE FROM documents
                              WHERE service = ? AND tenant_id = ? AND user_id = ? AND id = ? AND change <= ?)",
                           {account_.service, account_.tenantID, account_.userID, id, lastChange_}}));
    }
    return {};
  }));
  ++ownChanges_;
  waiting_.clear();
  waitingBytes_ = 0;
  stored_ = Clock::now();
  // Until so much else was written, which may take weeks, the log would keep what they said.
  if (!removed.empty()) TRY(database_->run(context_, {"PRAGMA wal_checkpoint(TRUNCATE)"}));
  return {};
}

Result<> DocumentWriter::transact(const std::function<Result<>(Database::Transaction& transaction)>& work) {
  return database_->transact(context_, [&](auto& transaction) -> Result<> {
    if (transaction.file() == file_) return work(transaction);
    return fail(errors::damaged, "the documents that had arrived were lost with a damaged database");
  });
}

Result<std::int64_t> lastChange(Database& database, const Context& context) {
  std::optional<std::int64_t> change;
  TRY(database.read(context, {"SELECT count FROM document_changes"}, into(change, numberOf(0))));
  return change.value_or(0);
}

Result<> storeDocument(Database& database, const Context& context, const Account& account, Document document) {
  document.createdAt = storedTime(document.createdAt);
  document.updatedAt = storedTime(document.updatedAt);
  document.bodyText = markup::editorText(document.body);
  return database.transact(context, [&](auto& transaction) -> Result<> {
    auto change = TRY(nextChange(transaction));
    return writeDocument(transaction, account, change, document);
  });
}

Result<> storeSpaces(Database& database, const Context& context, const Account& account,
                     const std::vector<Space>& spaces, const std::vector<std::int64_t>& kept) {
  return database.transact(context, [&](auto& transaction) -> Result<> {
    TRY(transaction.run({R"(DELETE FROM spaces WHERE service = ? AND tenant_id = ? AND user_id = ?
                              AND id NOT IN (SELECT value FROM json_each(?)))",
                         {account.service, account.tenantID, account.userID, json::encode(kept)}}));
    for (const auto& space : spaces) {
      TRY(transaction.run({R"(INSERT INTO spaces (service, tenant_id, user_id, id, name, slug) VALUES (?, ?, ?, ?, ?, ?)
                              ON CONFLICT DO UPDATE SET name = excluded.name, slug = excluded.slug)",
                           {account.service, account.tenantID, account.userID, space.id, space.name, space.slug}}));
    }
    return {};
  });
}

}  // namespace pelora::wiki

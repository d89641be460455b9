/*
 * Reads the wiki's documents and spaces from their copy in the local database. Each query is bound
 * to service, tenant and user, as the copies of several accounts share the tables. The functions
 * that take a Bridge get that account from readerOf; the others are told it by the caller. Lists
 * leave out archived documents and carry no bodies, which readDoc gives for one document at a
 * time.
 */
#include "wiki/document_cache.h"

#include <ctime>

#include "base/times.h"
#include "bridge/cloud.h"

namespace pelora::wiki {

namespace {

// By position: each SELECT that uses this must name id, title, summary, space_id and updated_at in
// this order.
DocRow docRowOf(const Row& row) { return {row.number(0), row.text(1), row.text(2), row.maybeNumber(3), row.text(4)}; }

// A bound as creation times are stored, or empty for none.
Result<std::string> boundOf(std::string_view name, const std::string& text) {
  // The statement in listDocuments takes '' for no bound.
  if (text.empty()) return text;
  if (auto time = Time::parse(text)) return time->text();
  // A date alone means midnight where the user is. Read as UTC first, which checks it and gives
  // year, month and day; mktime then takes these as local time. At one hour ahead of UTC,
  // 2026-03-04 becomes 23:00 UTC on 2026-03-03.
  auto day = Time::parse(text + "T00:00:00Z");
  if (!day) return fail("{}: a date like 2026-03-04 is expected", name);
  std::time_t seconds = day->seconds();
  std::tm midnight{};
  ::gmtime_r(&seconds, &midnight);
  midnight.tm_isdst = -1;  // the calendar knows
  return Time::at(std::mktime(&midnight)).text();
}

}  // namespace

// Fails only in the second case, when nobody is signed in.
Result<Account> readerOf(const Bridge& bridge) {
  return bridge.isOtherSignedIn() ? bridge.onlyFor() : TRY(signedIn(bridge)).account;
}

// An empty optional, not an error, when there is no row for this account.
Result<std::optional<Copy>> copyOf(Database& database, const Context& context, const Account& account) {
  const Query query = {R"(SELECT complete, left_out, missing_since FROM document_copies
                          WHERE service = ? AND tenant_id = ? AND user_id = ?)",
                       {account.service, account.tenantID, account.userID}};
  auto take = [](const Row& row) { return Copy{row.number(0) == 1, row.text(1), row.time(2)}; };
  std::optional<Copy> copy;
  TRY(database.read(context, query, into(copy, take)));
  return copy;
}

Result<std::vector<DocRow>> listRecent(Bridge& bridge, const Context& context, int limit, std::int64_t spaceID) {
  auto account = TRY(readerOf(bridge));
  // A spaceID of 0 means all spaces, and a limit of 0 or less the usual one.
  const Query query = {R"(SELECT id, title, summary, space_id, updated_at FROM documents
                          WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0
                            AND (?4 = 0 OR space_id = ?4)
                          ORDER BY updated_at DESC LIMIT ?5)",
                       {account.service, account.tenantID, account.userID, spaceID, limit > 0 ? limit : usualLimit}};
  std::vector<DocRow> documents;
  TRY(bridge.database().read(context, query, into(documents, docRowOf)));
  return documents;
}

Result<DocumentList> listDocuments(Bridge& bridge, const Context& context, const DocumentFilter& filter, int limit) {
  // Shared by both statements, so that the total counts just what the list is chosen from. The
  // numbers let one value stand in several places: ?3 is the reader, and with ?5 set also the
  // author. The first bound is included and the second isn't: from 2026-03-04 to 2026-03-05 is one
  // whole day.
  static const std::string matching = R"(FROM documents
      WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0 AND (?4 = 0 OR space_id = ?4)
        AND (?5 = 0 OR created_by = ?3) AND (?6 = '' OR created_at >= ?6) AND (?7 = '' OR created_at < ?7))";
  // The listing sorts twice: within, to choose the newest rows, and outside, because IN keeps no
  // order.
  static const std::string counting = "SELECT count(*) " + matching;
  // The rows to show are chosen by the index alone; sorting whole rows would read every document.
  static const std::string listing =
      "SELECT id, title, summary, space_id, updated_at FROM documents "
      "WHERE row_id IN (SELECT row_id " +
      matching +
      " ORDER BY created_at DESC LIMIT ?8) "
      "ORDER BY created_at DESC";
  auto account = TRY(readerOf(bridge));
  auto after = TRY(boundOf("created_after", filter.createdAfter));
  auto before = TRY(boundOf("created_before", filter.createdBefore));
  // In the order of ?1 to ?7.
  std::vector<SQLValue> values = {
      account.service, account.tenantID, account.userID, filter.spaceID, filter.createdByMe, after, before};

  DocumentList list;
  std::optional<std::int64_t> total;
  TRY(bridge.database().read(context, {counting, values}, into(total, numberOf(0))));
  list.total = total.value_or(0);
  // The eighth value, added only now as the count has no ?8. The total therefore ignores the
  // limit: with 120 matches and a limit of 50 it is 120, beside 50 rows.
  values.push_back(limit > 0 ? limit : usualLimit);
  TRY(bridge.database().read(context, {listing, values}, into(list.documents, docRowOf)));
  return list;
}

Result<std::vector<Space>> listSpaces(Bridge& bridge, const Context& context) {
  auto account = TRY(readerOf(bridge));
  // NOCASE puts "beta" before "Zoo"; the id settles the order of spaces with the same name.
  const Query query = {R"(SELECT id, name, slug FROM spaces WHERE service = ? AND tenant_id = ? AND user_id = ?
                          ORDER BY name COLLATE NOCASE, id)",
                       {account.service, account.tenantID, account.userID}};
  std::vector<Space> spaces;
  TRY(bridge.database().read(context, query, into(spaces, [](const Row& row) {
                               return Space{row.number(0), row.text(1), row.text(2)};
                             })));
  return spaces;
}

Result<Document> readDoc(Bridge& bridge, const Context& context, std::int64_t id) {
  return readDoc(bridge.database(), context, TRY(readerOf(bridge)), id);
}

// Finds archived documents too, unlike the lists, and says so in the result.
Result<Document> readDoc(Database& database, const Context& context, const Account& account, std::int64_t id) {
  const Query query = {R"(SELECT title, body, summary, space_id, created_by, archived, created_at, updated_at, body_text
                          FROM documents
                          WHERE service = ? AND tenant_id = ? AND user_id = ? AND id = ?)",
                       {account.service, account.tenantID, account.userID, id}};
  std::optional<Document> document;
  TRY(database.read(context, query, into(document, [id](const Row& row) {
                      return Document{.id = id,
                                      .title = row.text(0),
                                      .body = row.text(1),
                                      .summary = row.text(2),
                                      .spaceID = row.maybeNumber(3),
                                      .createdBy = row.maybeNumber(4),
                                      .archived = row.number(5) == 1,
                                      .createdAt = row.text(6),
                                      .updatedAt = row.text(7),
                                      .bodyText = row.text(8)};
                    })));
  // A document that the service has may still be missing here, hence the hint. Callers can tell
  // this from a failed read by errors::notFound.
  if (!document) return fail(errors::notFound, "document {} not found in local cache - sync may be pending", id);
  return std::move(*document);
}

}  // namespace pelora::wiki

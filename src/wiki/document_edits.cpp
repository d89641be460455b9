#include "wiki/document_edits.h"

#include "base/crypto.h"
#include "base/json_object.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "base/times.h"
#include "bridge/cloud.h"
#include "markup/edited_document.h"
#include "markup/editor_to_markdown.h"
#include "wiki/document_text.h"
#include "wiki/document_writer.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

// The service has the document by the time that it is copied: a failure must not look as if it hadn't.
constexpr std::string_view offlineCopy = "offline copy of a document";
constexpr auto longestWriting = 55s;  // agents give up a call after a minute

struct Created {
  std::int64_t id = 0;
  void members(auto&& json) { json("ID", id); }
};

std::string now() { return Time::now().wholeSecond().text(); }

std::string pathOf(std::int64_t id) { return fmt::format("{}{}", product::cloud::documents, id); }

Error noSuchDocument(std::int64_t id) { return Error(fmt::format("there is no document {} in the wiki", id)); }

std::string versionOfBody(std::string_view body) { return versionOf(markup::editorToMarkdown(body)); }

// Of two who have read the same text only one may replace it, and each agent has a process of its own. What they share
// is the database; the lock lies beside it.
Result<Descriptor> lockDocuments(Database& database, const Context& context) {
  std::optional<std::string> file;
  TRY(database.read(context, {"SELECT file FROM pragma_database_list WHERE name = 'main'"}, into(file, textOf(0))));
  return files::lock(context, fs::path(file.value_or("")).replace_filename("documents.lock"));
}

// Whether the service may have done what it was asked, although its answer hasn't arrived.
bool isLost(const Error& answer) {
  return answer.is(errors::timedOut) || answer.is(errors::closed) || answer.is(errors::unavailable);
}

// Asks again when the answer may have been lost on its way, but not whoever says nothing: agents give up in a minute.
Result<std::string> post(const Context& context, const CloudSession& session, std::string_view path,
                         const std::string& body, const std::string& key = newUUID()) {
  auto answer = cloudPost(context, session, path, body, key);
  if (answer || !isLost(answer.error()) || answer.error().is(errors::timedOut)) return answer;
  auto again = cloudPost(context, session, path, body, key);
  return again ? again : answer;  // which may have been done, also when nothing can be reached any more
}

// The document as the service has it now; none where the service has no route for single ones.
Result<std::optional<Document>> fetchDocument(const Context& context, const CloudSession& session, std::int64_t id) {
  auto request = session.request("GET", pathOf(id));
  request.quietTime = 15s;
  auto response = TRY(session.fetch(context, request));
  if (response.status == 404 || response.status == 405) return std::nullopt;
  TRY(checkReply(response));
  auto document = TRY_IN("document", readDocument(response.body));
  if (document.id != id) return fail("the service answered without document {}", id);
  return document;
}

}  // namespace

std::string versionOf(std::string_view markdown) { return "v" + toHex(sha256(markdown)).substr(0, 12); }

Result<Written> Wiki::create(const Context& context, const NewDocument& document) {
  auto session = TRY(signedIn(bridge_));
  const auto body = markup::editDocument(document.original, document.markdown).body;
  if (context.ended()) return fail(context.cause());
  auto request = json::encode(json::object("Title", document.title, "Body", body, "SpaceID", document.spaceID,
                                           json::OmitEmpty, "Visibility", "private", "IsPublished", false));
  auto key = document.draft.empty() ? newUUID() : toHex(sha256(document.draft + request)).substr(0, 32);
  const auto before = lastChange(bridge_.database(), context);
  // From here on not under the caller's context: the service may have the document then, so the copy needs it.
  const auto writing = bridge_.context().within(longestWriting);
  auto answer = post(writing, session, product::cloud::documents, request, key);
  if (!answer && isLost(answer.error())) {
    renewed_.get(writing.within(10s), {});
    auto made = before ? findCreated(writing, document, *before) : fail(before.error());
    if (made && *made) return std::move(**made);
    return fail("{} - the document may exist all the same, so look for it before you create it again",
                answer.error().text());
  }
  auto reply = TRY(std::move(answer));
  auto created = TRY_IN("document creation", json::decode<Created>(reply));
  if (created.id == 0) return fail("document creation returned no ID");

  orLog(offlineCopy, storeDocument(bridge_.database(), Context(), session.account,
                                   {.id = created.id,
                                    .title = document.title,
                                    .body = body,
                                    .spaceID = document.spaceID == 0 ? std::nullopt : std::optional(document.spaceID),
                                    .createdBy = std::int64_t(session.account.userID),
                                    .createdAt = now(),
                                    .updatedAt = now()}));
  return Written{created.id, versionOfBody(body)};
}

Result<std::optional<Written>> Wiki::findCreated(const Context& context, const NewDocument& document,
                                                 std::int64_t change) {
  auto account = TRY(signedIn(bridge_)).account;
  const Query query = {R"(SELECT id, body FROM documents
                          WHERE service = ? AND tenant_id = ? AND user_id = ? AND archived = 0 AND change > ?
                            AND title = ?)",
                       {account.service, account.tenantID, account.userID, change, document.title}};
  std::vector<Written> found;
  auto take = [](const Row& row) { return Written{row.number(0), versionOfBody(row.text(1))}; };
  TRY(bridge_.database().read(context, query, into(found, take)));
  if (found.empty()) return std::nullopt;
  auto version = versionOfBody(markup::editDocument(document.original, document.markdown).body);
  for (auto& one : found) {
    if (one.version == version) return std::move(one);
  }
  return std::nullopt;
}

Result<Document> Wiki::read(const Context& context, std::int64_t id) {
  auto copied = readDoc(bridge_, context, id);
  auto present = fetchForReader(context, id, copied.has_value());
  if (present && *present) return std::move(**present);
  if (copied) {
    copied->doubt = present ? "the service doesn't tell it any more" : present.error().text();
    return copied;
  }
  if (!copied.error().is(errors::notFound)) return copied;
  if (present) return fail("there is no document {} in the wiki that this user may read", id);
  return fail("document {} isn't copied yet, and can't be fetched: {}", id, present.error().text());
}

// Whoever reads one page after another doesn't wait for a silent service each time.
Result<std::optional<Document>> Wiki::fetchForReader(const Context& context, std::int64_t id, bool isCopied) {
  if (bridge_.isOtherSignedIn()) return fail("another workspace is open now");
  const Error silence("the service doesn't answer at the moment", errors::timedOut);
  if (isCopied && Clock::now() < silentUntil_.load()) return fail(silence);
  const Duration patience = !isCopied ? 5s : runsPasses() ? 300ms : 2s;  // people want to see something at once
  auto fetched = fetchDocument(context.within(patience), TRY(signedIn(bridge_)), id);
  if (fetched || !fetched.error().is(errors::timedOut)) return fetched;
  silentUntil_ = Clock::now() + 60s;
  return fail(silence);
}

Result<Written> Wiki::update(const Context& caller, const DocumentEdit& edit, std::string* note) {
  const auto context = caller.within(longestWriting);
  auto session = TRY(signedIn(bridge_));
  const auto writing = TRY_IN("wait for other writers", lockDocuments(bridge_.database(), context));
  auto document = readDoc(bridge_.database(), context, session.account, edit.id);
  if (edit.markdown || !document) {  // the service takes whatever is written next, so this is asked just before
    if (auto present = TRY(fetchDocument(context, session, edit.id))) document = std::move(*present);
  }
  if (!document) return fail(document.error().is(errors::notFound) ? noSuchDocument(edit.id) : document.error());
  std::optional<std::string> body;
  if (edit.markdown) body = document->body = TRY(editedBody(edit, document->body, note));
  auto reply = post(context, session, pathOf(edit.id),
                    json::encode(json::object("Title", edit.title, json::OmitEmpty, "Body", body, json::OmitEmpty)));
  if (!reply && reply.error().is(errors::notFound)) return fail(noSuchDocument(edit.id));
  if (!reply && isLost(reply.error())) {
    return fail("{} - document {} may be changed all the same, so read it before you try again", reply.error().text(),
                edit.id);
  }
  TRY_IN("document change", json::decode<Created>(TRY(std::move(reply))));

  document->title = edit.title.value_or(document->title);
  document->updatedAt = now();
  orLog(offlineCopy, storeDocument(bridge_.database(), Context(), session.account, std::move(*document)));
  return Written{edit.id, body ? versionOfBody(*body) : ""};
}

}  // namespace pelora::wiki

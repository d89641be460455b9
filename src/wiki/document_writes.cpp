#include "wiki/document_writes.h"

#include "base/product_settings.h"
#include "base/times.h"
#include "bridge/cloud.h"
#include "markup/clean_emphasis.h"
#include "markup/editor_to_markdown.h"
#include "markup/lost_in_markdown.h"
#include "markup/markdown_to_editor.h"
#include "wiki/document_writer.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

struct Creation {
  std::string title, body, visibility = "private";
  std::int64_t spaceID = 0;
  bool published = false;

  void members(auto&& json) {
    json("Title", title);
    json("Body", body);
    json("SpaceID", spaceID, json::OmitEmpty);
    json("Visibility", visibility);
    json("IsPublished", published);
  }
};

struct Created {
  std::int64_t id = 0;
  void members(auto&& json) { json("ID", id); }
};

struct Change {
  std::optional<std::string> title, body;

  void members(auto&& json) {
    json("Title", title, json::OmitEmpty);
    json("Body", body, json::OmitEmpty);
  }
};

std::string now() { return Time::now().wholeSecond().text(); }

std::string pathOf(std::int64_t id) { return fmt::format("{}{}", product::cloud::documents, id); }

std::size_t fingerprint(std::string_view body) { return std::hash<std::string>()(markup::editorToMarkdown(body)); }

// The document as the service has it now; none where it doesn't tell single ones.
Result<std::optional<Document>> fetchDocument(const Context& context, const CloudSession& session, std::int64_t id) {
  auto request = session.request("GET", pathOf(id));
  request.time = 15s;
  auto response = TRY(session.fetch(context, request));
  if (response.status == 404 || response.status == 405) return std::nullopt;
  TRY(checkReply(response));
  auto document = TRY_IN("document", json::decode<Document>(response.body));
  if (document.id != id) return fail("the service answered without document {}", id);
  return document;
}

}  // namespace

std::size_t KnownTexts::remember(const Account& account, std::int64_t id, std::string_view body) {
  auto text = fingerprint(body);
  std::lock_guard lock(mutex_);
  if (account != account_) texts_.clear();
  account_ = account;
  return texts_[id] = text;
}

std::optional<std::size_t> KnownTexts::find(const Account& account, std::int64_t id) const {
  std::lock_guard lock(mutex_);
  auto text = texts_.find(id);
  return account == account_ && text != texts_.end() ? std::optional(text->second) : std::nullopt;
}

Result<FullDoc> Wiki::read(const Context& context, std::int64_t id) {
  auto account = TRY(signedIn(bridge_)).account;
  auto document = TRY(readDoc(bridge_.database(), context, account, id));
  knownTexts_.remember(account, id, document.body);
  return document;
}

Result<std::int64_t> Wiki::create(const Context& context, const NewDocument& document) {
  auto session = TRY(signedIn(bridge_));
  Creation creation{.title = document.title,
                    .body = markup::markdownToEditor(markup::cleanEmphasis(document.markdown)),
                    .spaceID = document.spaceID};
  auto reply = TRY(cloudPost(context, session, product::cloud::documents, creation));
  auto created = TRY_IN("document creation", json::decode<Created>(reply));
  if (created.id == 0) return fail("document creation returned no ID");

  knownTexts_.remember(session.account, created.id, creation.body);
  keepCopy(storeDocument(bridge_.database(), Context(), session.account,
                         {.id = created.id,
                          .title = document.title,
                          .body = creation.body,
                          .spaceID = document.spaceID == 0 ? std::nullopt : std::optional(document.spaceID),
                          .createdBy = std::int64_t(session.account.userID),
                          .createdAt = now(),
                          .updatedAt = now()}));
  return created.id;
}

Result<> Wiki::update(const Context& context, std::int64_t id, const std::optional<std::string>& title,
                      const std::optional<std::string>& markdown) {
  auto session = TRY(signedIn(bridge_));
  Change change{.title = title};
  if (markdown) {
    auto clean = markup::cleanEmphasis(*markdown);
    auto replaced = TRY(textToReplace(context, session, id));
    change.body = markup::markdownToEditor(clean, replaced);
  }
  auto reply = TRY(cloudPost(context, session, pathOf(id), change));
  TRY_IN("document change", json::decode<Created>(reply));

  if (change.body) knownTexts_.remember(session.account, id, *change.body);
  keepCopy(storeChange(bridge_.database(), Context(), session.account,
                       {.id = id, .title = title, .body = change.body, .updatedAt = now()}));
  return {};
}

// The service takes whatever is written next, so this is asked just before. Fails when the writer doesn't
// know the present text, or when Markdown can't say all of it.
Result<std::string> Wiki::textToReplace(const Context& context, const CloudSession& session, std::int64_t id) {
  const auto& account = session.account;
  auto copy = readDoc(bridge_.database(), context, account, id);
  if (!copy && !copy.error().is(errors::notFound)) return fail(copy.error());
  auto present = TRY(fetchDocument(context, session, id));
  if (!present) return copy ? std::move(copy->body) : std::string();

  auto known = knownTexts_.find(account, id);
  if (!known && copy) known = knownTexts_.remember(account, id, copy->body);  // what a reader would have got
  if (known && *known != fingerprint(present->body)) {
    keepCopy(storeDocument(bridge_.database(), Context(), account, std::move(*present)));
    return fail("document {} has changed since it was read; read it again", id);
  }
  if (auto lost = markup::lostInMarkdown(present->body)) {
    return fail("the text of document {} can't be replaced, because {} would be lost; its title can still be changed",
                id, *lost);
  }
  return std::move(present->body);
}

// The cloud has the document by now: trouble with the copy must not look as if it hadn't.
void Wiki::keepCopy(const Result<>& stored) {
  if (!stored) bridge_.logf("offline copy of a document: {}", stored.error().text());
}

}  // namespace pelora::wiki

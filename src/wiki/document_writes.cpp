#include "wiki/document_writes.h"

#include "base/product_settings.h"
#include "base/times.h"
#include "markup/clean_emphasis.h"
#include "markup/editor_text.h"
#include "markup/markdown_to_editor.h"
#include "wiki/cloud.h"
#include "wiki/document_writer.h"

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

}  // namespace

Result<std::int64_t> createDocument(Bridge& bridge, const Context& context, const NewDocument& document) {
  auto account = accountOf(*bridge.config());
  Creation creation{.title = document.title,
                    .body = markup::markdownToEditor(markup::cleanEmphasis(document.markdown)),
                    .spaceID = document.spaceID};
  auto reply = TRY(cloudPost(bridge, context, product::cloud::documents, creation));
  auto created = TRY_IN("document creation", json::decode<Created>(reply));
  if (created.id == 0) return fail("document creation returned no ID");

  auto writer = TRY(DocumentWriter::begin(bridge.database(), Context(), account));
  TRY(writer.put({.id = created.id,
                  .title = document.title,
                  .body = creation.body,
                  .spaceID = document.spaceID == 0 ? std::nullopt : std::optional(document.spaceID),
                  .createdBy = std::int64_t(account.userID),
                  .createdAt = now(),
                  .updatedAt = now()}));
  TRY(writer.store());
  return created.id;
}

Result<> updateDocument(Bridge& bridge, const Context& context, std::int64_t id,
                        const std::optional<std::string>& title, const std::optional<std::string>& markdown) {
  auto account = accountOf(*bridge.config());
  Change change{.title = title};
  if (markdown) change.body = markup::markdownToEditor(markup::cleanEmphasis(*markdown));
  TRY(cloudPost(bridge, context, fmt::format("{}{}", product::cloud::documents, id), change));

  auto bodyText = change.body ? std::optional(markup::editorText(*change.body)) : std::nullopt;
  TRY(bridge.database().run({R"(UPDATE documents SET title = coalesce(?, title), body = coalesce(?, body),
                                  body_text = coalesce(?, body_text), updated_at = ?
                                WHERE tenant_id = ? AND user_id = ? AND id = ?)",
                             {title, change.body, bodyText, now(), account.tenantID, account.userID, id}}));
  return {};
}

}  // namespace pelora::wiki

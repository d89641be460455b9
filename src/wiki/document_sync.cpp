#include "base/json_items.h"
#include "base/product_settings.h"
#include "wiki/cloud.h"
#include "wiki/document_writer.h"
#include "wiki/sync.h"

namespace pelora::wiki {

namespace {

struct CloudDocument {
  Document document;

  void members(auto&& json) {
    json("ID", document.id);
    json("Title", document.title);
    json("Body", document.body);
    json("Summary", document.summary);
    json("SpaceID", document.spaceID);
    json("IsArchived", document.archived);
    json("CreatedByID", document.createdBy);
    json("CreatedAt", document.createdAt);
    json("UpdatedAt", document.updatedAt);
  }
};

struct CloudSpace {
  Space space;

  void members(auto&& json) {
    json("ID", space.id);
    json("Name", space.name);
    json("Slug", space.slug);
  }
};

// Hands out the items of a list of the service's while they arrive.
template <class Item>
Result<> readList(const Context& context, const CloudSession& session, std::string_view path,
                  const std::function<Result<>(Item item)>& take) {
  json::Items items([&](std::string_view text) -> Result<> { return take(TRY(json::decode<Item>(text))); });
  std::string refusal;  // the body of an error is no list
  bool refused = false;
  auto head = [&](const http::ClientResponse& response) -> Result<> {
    refused = response.status >= 400;
    return {};
  };
  auto piece = [&](std::string_view bytes) -> Result<> {
    if (!refused) return items.feed(bytes);
    refusal += text::cutBytes(bytes, 2000 - std::min<std::size_t>(refusal.size(), 2000));
    return {};
  };
  auto request = session.request("GET", path);
  request.headTime = 60s;
  request.quietTime = 30s;
  auto response = TRY(http::fetch(context, request, head, piece));
  response.body = std::move(refusal);
  TRY(checkStatus(response));
  return items.finish();
}

}  // namespace

Result<std::int64_t> syncDocuments(Bridge& bridge, const Context& context) {
  CloudSession session(*bridge.config());
  if (session.token.empty()) return fail("no access token");
  auto writer = TRY(DocumentWriter::begin(bridge.database(), context, session.account));
  std::int64_t count = 0;
  TRY(readList<CloudDocument>(context, session, product::cloud::documents, [&](CloudDocument item) {
    ++count;
    return writer.put(std::move(item.document));
  }));
  TRY(writer.finish());
  return count;
}

Result<std::int64_t> syncSpaces(Bridge& bridge, const Context& context) {
  CloudSession session(*bridge.config());
  if (session.token.empty()) return fail("no access token");
  std::vector<Space> spaces;
  TRY(readList<CloudSpace>(context, session, product::cloud::spaces, [&](CloudSpace item) -> Result<> {
    spaces.push_back(std::move(item.space));
    return {};
  }));
  TRY(storeSpaces(bridge.database(), context, session.account, spaces));
  return std::int64_t(spaces.size());
}

}  // namespace pelora::wiki

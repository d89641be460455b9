#include "base/json_items.h"
#include "base/product_settings.h"
#include "bridge/cloud.h"
#include "wiki/document_writer.h"
#include "wiki/sync.h"

namespace pelora::wiki {

namespace {

struct CloudSpace {
  Space space;

  void members(auto&& json) {
    json("ID", space.id);
    json("Name", space.name);
    json("Slug", space.slug);
  }
};

// Hands out the items of a list of the service's while they arrive. Gives the list's tag, if it has one; nothing when
// that is `known`, as it has no other items then.
Result<std::optional<std::string>> readList(const Context& context, const CloudSession& session, std::string_view path,
                                            json::ValueHandler take, json::ValueHandler tooLarge = {},
                                            const std::string& known = {}) {
  json::Items items(std::move(take), json::usualLimit, std::move(tooLarge));
  constexpr std::size_t longestRefusal = 16 << 10;  // the body of an error is no list
  std::string refusal;
  bool refused = false;
  Clock::time_point since;
  std::size_t received = 0;
  auto head = [&](const http::ClientResponse& response) -> Result<> {
    refused = !checkReply(response);
    since = Clock::now();
    return {};
  };
  auto piece = [&](std::string_view bytes) -> Result<> {
    received += bytes.size();
    if (Clock::now() - since >= 10s) {  // a byte now and then would hold up all later passes
      if (received < 1000) return fail(errors::timedOut, "the list comes too slowly");
      since = Clock::now(), received = bytes.size();
    }
    if (!refused) return items.feed(bytes);
    refusal += bytes.substr(0, longestRefusal - refusal.size());
    return {};
  };
  auto request = session.request("GET", path);
  request.headTime = 60s;
  request.quietTime = 30s;
  request.packed = true;
  if (!known.empty()) request.headers.set("If-None-Match", known);
  auto response = TRY(http::fetch(context, request, head, piece));
  if (response.status == 304 && !known.empty()) return std::nullopt;
  response.body = session.withoutToken(std::move(refusal));
  TRY(checkReply(response));
  TRY(items.finish());
  return std::string(response.headers.get("ETag"));
}

}  // namespace

Result<std::int64_t> syncDocuments(Bridge& bridge, const Context& context) {
  auto session = TRY(signedIn(bridge));
  auto writer = TRY(DocumentWriter::begin(bridge.database(), context, session.account));
  std::int64_t count = 0;
  Result<> firstFault;
  auto take = [&](std::string_view text) -> Result<> {
    auto document = readDocument(text);
    if (document) return ++count, writer.put(std::move(*document));
    auto id = idOf(text);
    if (id == 0) return fail(document.error());
    // One odd document keeps no others away.
    writer.leaveOut(id, document.error());
    if (firstFault) firstFault = fail(document.error());
    return {};
  };
  auto tooLarge = [&](std::string_view beginning) -> Result<> {
    auto id = idOf(beginning);
    if (id == 0) return fail("a document is larger than 64 MiB");
    writer.leaveOut(id, Error(fmt::format("document {} is larger than 64 MiB", id)));
    return {};
  };
  auto tag = TRY(readList(context, session, product::cloud::documents, take, tooLarge, writer.tag()));
  if (!tag) return writer.count();
  if (count == 0) TRY(firstFault);  // it is a list of something else
  TRY(writer.finish(*tag));
  return count;
}

Result<std::int64_t> syncSpaces(Bridge& bridge, const Context& context) {
  auto session = TRY(signedIn(bridge));
  std::vector<Space> spaces;
  std::vector<std::int64_t> unreadable;
  Result<> lastFault;
  TRY(readList(context, session, product::cloud::spaces, [&](std::string_view text) -> Result<> {
    auto item = json::decode<CloudSpace>(text);
    auto id = idOf(text);
    if (item && id == 0) return fail("a space without an ID");
    if (item) return spaces.push_back(std::move(item->space)), Result<>();
    if (id == 0) return fail(item.error());
    unreadable.push_back(id);
    lastFault = fail("space {}: {}", id, item.error().text());
    return {};
  }));
  if (spaces.empty()) TRY(lastFault);
  orLog(context, "sync spaces", lastFault);
  TRY(storeSpaces(bridge.database(), context, session.account, spaces, unreadable));
  return std::int64_t(spaces.size());
}

}  // namespace pelora::wiki

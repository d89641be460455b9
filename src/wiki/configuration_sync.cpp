#include "base/product_settings.h"
#include "base/times.h"
#include "wiki/cloud.h"
#include "wiki/sync.h"

namespace pelora::wiki {

namespace {

// A configuration that the service versions: a text of any form.
struct Versioned {
  std::string body;
  std::int64_t version = 0;

  void members(auto&& json) {
    json("Body", body);
    json("Version", version);
  }
};

struct Record {
  std::string_view name;  // "cli tools"
  std::string_view path;
  std::string_view table;  // its one row holds the last good version
  std::function<Result<>(std::string_view body)> check;
  bool mayBeMissing = true;  // 404: the service has none
};

Result<std::int64_t> sync(Bridge& bridge, const Context& context, const Record& record) {
  CloudSession session(*bridge.config());
  if (session.token.empty()) return fail("no access token");
  auto request = session.request("GET", record.path);
  request.time = 20s;
  auto response = TRY(http::fetch(context, request));
  if (response.status == 404 && record.mayBeMissing) return 0;
  TRY_IN(fmt::format("fetch {}", record.name), checkStatus(response));
  auto fetched = TRY_IN(fmt::format("decode {}", record.name), json::decode<Versioned>(response.body));
  if (text::isBlank(fetched.body)) return fetched.version;
  TRY(record.check(fetched.body));
  auto statement = fmt::format(R"(INSERT INTO {} (id, version, body, cached_at) VALUES (1, ?, ?, ?)
                                  ON CONFLICT (id) DO UPDATE SET
                                    version = excluded.version, body = excluded.body, cached_at = excluded.cached_at)",
                               record.table);
  TRY_IN(fmt::format("upsert {}", record.name),
         bridge.database().run({statement, {fetched.version, fetched.body, Time::now().wholeSecond()}}));
  return fetched.version;
}

Result<> isListOfObjects(std::string_view body) {
  json::Reader reader(body);
  reader.readList([&] {
    if (reader.peek() != '{') return reader.fail("an object expected");
    reader.skip();
  });
  return reader.finish();
}

}  // namespace

Result<std::int64_t> syncSystemPrompt(Bridge& bridge, const Context& context) {
  return sync(bridge, context,
              {.name = "system prompt",
               .path = product::cloud::systemPrompt,
               .table = "system_prompt_cache",
               .check = [](std::string_view) { return Result<>(); }});
}

Result<std::int64_t> syncPermissionRuleset(Bridge& bridge, const Context& context) {
  auto check = [&](std::string_view body) -> Result<> {
    TRY_IN("invalid permission ruleset (keeping last-good)", syncFollowers(bridge).checkRuleset(body));
    return {};
  };
  return sync(bridge, context,
              {.name = "permission ruleset",
               .path = product::cloud::permissionRuleset,
               .table = "permission_ruleset_cache",
               .check = check,
               .mayBeMissing = false});
}

Result<std::int64_t> syncCLITools(Bridge& bridge, const Context& context) {
  auto check = [](std::string_view body) -> Result<> {
    TRY_IN("invalid cli tools catalog (keeping last-good)", isListOfObjects(body));
    return {};
  };
  return sync(
      bridge, context,
      {.name = "cli tools", .path = product::cloud::commandLineTools, .table = "synced_tools_cache", .check = check});
}

}  // namespace pelora::wiki

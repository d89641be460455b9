/*
 * Fetches three configurations from the service, the system prompt, the permission ruleset and the
 * list of command line tools, and keeps the last good version of each for every account in the
 * local database. The sync functions differ only in the Record that they hand to sync, which
 * fetches, decodes, checks and stores in this order. Whatever goes wrong on the way, the stored
 * version stays, and the functions at the end read it without asking the service.
 */
#include "base/product_settings.h"
#include "base/times.h"
#include "bridge/cloud.h"
#include "wiki/sync.h"

namespace pelora::wiki {

namespace {

// A configuration that the service versions: a text of any form.
struct Versioned {
  // Optional, to tell an answer without a body, which is an error, from an empty one, which isn't.
  std::optional<std::string> body;
  std::int64_t version = 0;

  void members(auto&& json) {
    json("Body", body);
    json("Version", version);
  }
};

struct Record {
  std::string_view name;  // "cli tools"
  std::string_view path;
  std::string_view table;  // holds each account's last good version
  // Runs before anything is stored; its failure keeps the earlier version in place.
  std::function<Result<>(std::string_view body)> check;
  std::string_view invalid = {};  // for the error when that fails
  bool mayBeMissing = true;       // 404: the service has none
};

// Gives the version that the service named, or 0 when it has none. A version given back isn't
// always stored: see the blank body below.
Result<std::int64_t> sync(Bridge& bridge, const Context& context, const Record& record) {
  auto session = TRY(signedIn(bridge));
  auto request = session.request("GET", record.path);
  request.quietTime = 20s;
  auto response = TRY(session.fetch(context, request));
  // What was stored earlier isn't deleted.
  if (response.status == 404 && record.mayBeMissing) return 0;
  TRY_IN(fmt::format("fetch {}", record.name), checkReply(response));
  auto fetched = TRY_IN(fmt::format("decode {}", record.name), json::decode<Versioned>(response.body));
  if (!fetched.body) return fail("decode {}: Body is missing", record.name);
  // Succeeds without storing, so a blank text doesn't take the place of the last good one.
  if (text::isBlank(*fetched.body)) return fetched.version;
  TRY_IN(record.invalid, record.check(*fetched.body));
  // The table's name is put in as text, since SQL has no placeholder for names; it comes from the
  // constants below. The values are bound. A second sync for the same account replaces its row.
  auto statement = fmt::format(R"(INSERT INTO {} (service, tenant_id, user_id, version, body, cached_at)
                                  VALUES (?, ?, ?, ?, ?, ?)
                                  ON CONFLICT DO UPDATE SET
                                    version = excluded.version, body = excluded.body, cached_at = excluded.cached_at)",
                               record.table);
  // The account of the session that fetched, not asked for again: somebody else may have signed in
  // during the request, and would get this text as theirs.
  const auto& account = session.account;
  auto now = Time::now().wholeSecond();
  TRY_IN(fmt::format("upsert {}", record.name),
         bridge.database().run(
             context,
             {statement, {account.service, account.tenantID, account.userID, fetched.version, fetched.body, now}}));
  return fetched.version;
}

Result<std::string> readBody(Database& database, const Context& context, const Account& account,
                             std::string_view table) {
  auto statement = fmt::format("SELECT body FROM {} WHERE service = ? AND tenant_id = ? AND user_id = ?", table);
  std::optional<std::string> body;
  TRY(database.read(context, {statement, {account.service, account.tenantID, account.userID}}, into(body, textOf(0))));
  // No row is no error: callers get an empty text until a first sync has stored something.
  return body.value_or("");
}

// Looks at the form alone: [{"name": "x"}] passes, [1] and {} don't. What is within the objects is
// skipped.
Result<> isListOfObjects(std::string_view body) {
  json::Reader reader(body);
  reader.readList([&] {
    if (reader.peek() != '{') return reader.fail("an object expected");
    reader.skip();
  });
  return reader.finish();
}

// Shared by the sync and the reading functions, which have to name the same table.
constexpr std::string_view systemPromptTable = "system_prompt_cache";
constexpr std::string_view rulesetTable = "permission_ruleset_cache";
constexpr std::string_view toolsTable = "synced_tools_cache";

}  // namespace

// Any text will do as a prompt, so its check passes everything.
Result<std::int64_t> syncSystemPrompt(Bridge& bridge, const Context& context) {
  return sync(bridge, context,
              {.name = "system prompt",
               .path = product::cloud::systemPrompt,
               .table = systemPromptTable,
               .check = [](std::string_view) { return Result<>(); }});
}

// Here a 404 isn't taken for "none", but goes through checkReply like other answers.
Result<std::int64_t> syncPermissionRuleset(Bridge& bridge, const Context& context, const RulesetCheck& checkRuleset) {
  return sync(bridge, context,
              {.name = "permission ruleset",
               .path = product::cloud::permissionRuleset,
               .table = rulesetTable,
               .check = checkRuleset,
               .invalid = "invalid permission ruleset (keeping last-good)",
               .mayBeMissing = false});
}

Result<std::int64_t> syncCLITools(Bridge& bridge, const Context& context) {
  return sync(bridge, context,
              {.name = "cli tools",
               .path = product::cloud::commandLineTools,
               .table = toolsTable,
               .check = isListOfObjects,
               .invalid = "invalid cli tools catalog (keeping last-good)"});
}

Result<std::string> systemPromptOf(Database& database, const Context& context, const Account& account) {
  return readBody(database, context, account, systemPromptTable);
}

Result<std::string> permissionRulesetOf(Database& database, const Context& context, const Account& account) {
  return readBody(database, context, account, rulesetTable);
}

Result<std::string> commandLineToolsOf(Database& database, const Context& context, const Account& account) {
  return readBody(database, context, account, toolsTable);
}

}  // namespace pelora::wiki

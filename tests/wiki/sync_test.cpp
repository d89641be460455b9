#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "bridge/toolbox.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/cloud.h"
#include "wiki/document_cache.h"
#include "wiki/schema.h"
#include "wiki/tools.h"

namespace pelora::wiki {
namespace {

class Sync : public testing::Test {
 protected:
  void TearDown() override { bridge->tasks().stop(); }

  Sync() {
    cloud.setDocuments({{.id = 1, .title = "Release plan", .body = "The release is on Friday."},
                        {.id = 2, .title = "Holidays", .body = "Ask Mara.", .spaceID = 5},
                        {.id = 3, .title = "Old news", .body = "Nothing.", .isArchived = true}});
    cloud.setSpaces({{.id = 5, .name = "People", .slug = "people"}});
    EXPECT_TRUE(toolbox.add(tools(wiki)));
  }

  std::string tool(std::string_view name, const json::Value& arguments) {
    auto result = toolbox.invokeTool(Context(), name, arguments);
    return result ? (*result)["content"][0]["text"].get<std::string>() : "error: " + result.error().text();
  }

  std::string titles() {
    std::string titles;
    auto rows = listRecent(*bridge, Context(), 100);
    for (const auto& row : *rows) titles += row.title + ";";
    return titles;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{schema()}, [&](Config& config) {
                             config.apiBase = cloud.apiBase() + "/";
                             config.writeEnabled = true;
                           }};
  Wiki wiki{*bridge, {}};
  Toolbox toolbox{*bridge};
  Context context;
};

TEST_F(Sync, EveryToolAnswersFromWhatTheCloudHas) {
  EXPECT_EQ(syncDocuments(*bridge, context), 3);
  EXPECT_EQ(syncSpaces(*bridge, context), 1);

  EXPECT_EQ(json::Value::parse(tool("pelora_search", {{"query", "when is the release?"}}))[0]["id"], 1);
  EXPECT_EQ(json::Value::parse(tool("pelora_list_recent", {{"limit", "1"}})).size(), 1u);
  EXPECT_EQ(json::Value::parse(tool("pelora_list_documents", {{"space_id", 5}}))["total"], 1);
  EXPECT_EQ(json::Value::parse(tool("pelora_list_spaces", {}))[0]["name"], "People");
  EXPECT_EQ(json::Value::parse(tool("pelora_read_doc", {{"id", 2}}))["body"], "Ask Mara.");
  EXPECT_EQ(tool("pelora_read_doc", {{"id", 9}}), "error: document 9 not found in local cache - sync may be pending");
  EXPECT_EQ(tool("propose_edit", {{"op", "delete"}}),
            "error: op must be one of replace_selection, spellcheck, insert, replace_document");
}

TEST_F(Sync, AWrittenDocumentCanBeReadAtOnceAndAfterTheNextPass) {
  EXPECT_EQ(syncDocuments(*bridge, context), 3);
  auto made = tool("pelora_create_document", {{"title", "Notes"}, {"markdown", "One **bold** step"}});
  auto id = std::stoi(made.substr(made.find(' ')));
  EXPECT_EQ(tool("pelora_update_document", {{"id", id}, {"title", "More notes"}}),
            fmt::format("Document {} updated.", id));
  for (int pass = 0; pass < 2; ++pass) {
    auto read = json::Value::parse(tool("pelora_read_doc", {{"id", id}}));
    EXPECT_EQ(read["title"], "More notes");
    EXPECT_EQ(read["body"], "One **bold** step\n");
    EXPECT_EQ(syncDocuments(*bridge, context), 4);
  }
  auto calls = cloud.calls(product::cloud::documents);
  auto writes = std::count_if(calls.begin(), calls.end(), [](const auto& call) {
    return call.method == "POST" && !call.headers.get("Idempotency-Key").empty() &&
           call.headers.get("X-Pelora-Tool") == "pelora-bridge";
  });
  EXPECT_EQ(writes, 1);
}

TEST_F(Sync, AFailingCloudLeavesTheLastGoodState) {
  ASSERT_TRUE(syncDocuments(*bridge, context));
  auto before = titles();
  const std::pair<http::Handler, const char*> failures[] = {
      {fakes::answers(500, "database down"), "HTTP 500: database down"},
      {fakes::answers(200, "<html>sign in</html>"), "a list expected"},
      {fakes::answers(200, R"([{"ID":4,"Title":"new"},{"ID":"five"}])"), "ID: a whole number expected at position 6"},
      {fakes::answers(200, R"([{"ID":1)"), "the list is cut off"},
  };
  for (const auto& [failure, error] : failures) {
    cloud.replace(std::string(product::cloud::documents), failure);
    auto synced = syncDocuments(*bridge, context);
    ASSERT_FALSE(synced);
    EXPECT_EQ(synced.error().text(), error);
    EXPECT_EQ(titles(), before);
  }
  cloud.replace(std::string(product::cloud::documents), fakes::cutsOff(R"([{"ID":1,"Title":"half"})"));
  EXPECT_FALSE(syncDocuments(*bridge, context));
  cloud.replace(std::string(product::cloud::documents), fakes::hangs());
  EXPECT_FALSE(syncDocuments(*bridge, context.within(20ms)));
  EXPECT_TRUE(readDoc(*bridge, context, 2));

  cloud.replace(std::string(product::cloud::documents));
  cloud.setDocuments({{.id = 2, .title = "Holidays", .body = "Ask Mara.", .spaceID = 5}});
  EXPECT_EQ(syncDocuments(*bridge, context), 1);
  EXPECT_EQ(titles(), "Holidays;");
}

TEST_F(Sync, ABadConfigurationRecordNeverReplacesAGoodOne) {
  auto syncRuleset = [](Bridge& bridge, const Context& context) {
    auto check = [](std::string_view body) { return body == "good" ? Result<>() : fail("no rules"); };
    return syncPermissionRuleset(bridge, context, check);
  };
  struct Case {
    std::string_view path;
    std::string good, bad, error, table;
    Result<std::int64_t> (*sync)(Bridge&, const Context&);
  } cases[] = {
      {product::cloud::permissionRuleset, "good", "bad", "invalid permission ruleset (keeping last-good): no rules",
       "permission_ruleset_cache", syncRuleset},
      {product::cloud::commandLineTools, R"([{"name":"x"}])", R"([1])",
       "invalid cli tools catalog (keeping last-good): an object expected at position 1", "synced_tools_cache",
       syncCLITools},
      {product::cloud::systemPrompt, " Be kind. ", "", "", "system_prompt_cache", syncSystemPrompt},
  };
  for (const auto& [path, good, bad, error, table, sync] : cases) {
    cloud.setConfiguration(path, 4, good);
    EXPECT_EQ(sync(*bridge, context), 4) << path;
    cloud.setConfiguration(path, 5, bad);
    auto synced = sync(*bridge, context);
    EXPECT_EQ(synced ? "" : synced.error().text(), error);
    std::vector<std::string> stored;
    ASSERT_TRUE(bridge->database().read(context, {"SELECT body FROM " + table}, into(stored, textOf(0))));
    EXPECT_EQ(stored, std::vector{good});
  }
}

TEST_F(Sync, TheRouteTellsBothCounts) {
  auto post = [&] {
    auto reply = fakes::call(wiki.room(), "POST", "/sync");
    return fmt::format("{} {}", reply.status, reply.body);
  };
  EXPECT_EQ(post(), "200 {\"documents\":{\"count\":3,\"error\":\"\"},\"spaces\":{\"count\":1,\"error\":\"\"}}\n");
  cloud.replace(std::string(product::cloud::spaces), fakes::answers(503, "later"));
  EXPECT_EQ(
      post(),
      "206 {\"documents\":{\"count\":3,\"error\":\"\"},\"spaces\":{\"count\":0,\"error\":\"HTTP 503: later\"}}\n");
}

// Rows of one account must never show up under another that signed in while they were on their way.
TEST_F(Sync, APassKeepsTheAccountItBeganWith) {
  cloud.replace(std::string(product::cloud::documents), [&](http::Request&, http::ResponseWriter& reply) {
    (void)bridge->configuration().update([](Config& config) { config.userID = 8; });
    (void)reply.write(R"([{"ID":1,"Title":"private"}])");
  });
  EXPECT_EQ(syncDocuments(*bridge, context), 1);
  EXPECT_EQ(titles(), "");
}

}  // namespace
}  // namespace pelora::wiki

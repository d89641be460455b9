#include "wiki/sync.h"

#include <atomic>
#include <thread>

#include "bridge/daemon_lock.h"
#include "cloud_wiki.h"
#include "fakes/call.h"
#include "http/replies.h"
#include "http/server.h"
#include "wiki/document_writer.h"

namespace pelora::wiki {
namespace {

using Sync = CloudWikiTest;

TEST_F(Sync, AWrittenDocumentCanBeReadAtOnceAndAfterTheNextPass) {
  EXPECT_EQ(syncDocuments(*bridge, context), 3);
  auto made = tool("pelora_create_document", {{"title", "Notes"}, {"markdown", "One **bold** step"}});
  auto id = std::stoi(made.substr(made.find(' ')));
  EXPECT_EQ(tool("pelora_update_document", {{"id", id}, {"title", "More notes"}}),
            fmt::format("Document {} updated.", id));
  for (int pass = 0; pass < 2; ++pass) {
    auto read = document(id);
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
      {fakes::answers(502, "<html>Bad gateway</html>"), "HTTP 502"},
      {fakes::answers(200, "<html>sign in</html>"), "a list expected"},
      {fakes::answers(200, R"([{"ID":4,"Body":"new"},{"ID":"five"}])"), "ID: a whole number expected at position 6"},
      {fakes::answers(200, R"([{"ID":1)"), "the list is cut off"},
      {fakes::answers(200, R"([{"ID":1,"Body":"x"},{"Body":"y"}])"), "a document without an ID"},
      {fakes::answers(200, R"([{"ID":1,"Title":"Release plan"}])"), "document 1 came without its text"},
      {fakes::answers(302, "[]"), "HTTP 302: a redirect instead of an answer"},
      {fakes::answers(204, ""), "a list expected"},
  };
  for (const auto& [failure, error] : failures) {
    cloud.replace(std::string(product::cloud::documents), failure);
    auto synced = syncDocuments(*bridge, context);
    ASSERT_FALSE(synced);
    EXPECT_EQ(synced.error().text(), error);
    EXPECT_EQ(titles(), before);
  }
  cloud.replace(std::string(product::cloud::documents), fakes::cutsOff(R"([{"ID":1,"Body":"half"})"));
  EXPECT_FALSE(syncDocuments(*bridge, context));
  cloud.replace(std::string(product::cloud::documents), fakes::hangs());
  EXPECT_FALSE(syncDocuments(*bridge, context.within(20ms)));
  EXPECT_TRUE(readDoc(*bridge, context, 2));

  cloud.replace(std::string(product::cloud::documents));
  cloud.setDocuments({{.id = 2, .title = "Holidays", .body = "Ask Mara.", .spaceID = 5}});
  EXPECT_EQ(syncDocuments(*bridge, context), 1);
  EXPECT_EQ(titles(), "Holidays;");
}

TEST_F(Sync, AnOddDocumentOrSpaceKeepsNoOthersAway) {
  ASSERT_TRUE(wiki.pass(context).documents);
  const std::pair<const char*, const char*> odd[] = {
      {R"("Body" "")", "document 2: \":\" expected at position 15"},
      {R"("Body":null)", "document 2 came without its text"},
      {R"("Body":"","SpaceID":"5")", "document 2: SpaceID: a whole number expected at position 28"},
      {R"("Body":"","Title":5)", "document 2: Title: a text expected at position 26"},
  };
  auto ailment = [&] { return json::Value::parse(fakes::call(wiki.room(), "GET", "/wiki/state").body)["sync_error"]; };
  for (const auto& [members, reason] : odd) {
    auto list = fmt::format(R"([{{"ID":1,"Body":""}},{{"ID":2,{}}},{{"ID":4,"Title":"New","Body":""}}])", members);
    cloud.replace(std::string(product::cloud::documents), fakes::answers(200, list));
    EXPECT_EQ(wiki.pass(context).documents, 2);
    EXPECT_EQ(document(2)["title"], "Holidays") << "the old copy stays";
    EXPECT_EQ(document(4)["title"], "New");
    EXPECT_EQ(ailment(), reason);
  }
  cloud.replace(std::string(product::cloud::spaces),
                fakes::answers(200, R"([{"ID":5,"Name":5},{"ID":6,"Name":"Harbour"}])"));
  EXPECT_EQ(wiki.pass(context).spaces, 1);
  EXPECT_EQ(listSpaces(*bridge, context)->size(), 2u);

  cloud.replace(std::string(product::cloud::documents));
  EXPECT_EQ(wiki.pass(context).documents, 3);
  EXPECT_EQ(ailment(), "");

  fs::remove_all(bridge.folder() / "data");
  EXPECT_EQ(ailment(), "the data folder is gone; its disk may be locked");
}

TEST_F(Sync, MuchIsOnlyRemovedWhenTheServiceLeavesItOutForLong) {
  std::vector<fakes::CloudDocument> documents;
  for (int id = 1; id <= 40; ++id) documents.push_back({.id = id, .title = "Log"});
  cloud.setDocuments(documents);
  ASSERT_TRUE(wiki.pass(context).documents);
  auto count = [&] { return listRecent(*bridge, context, 100)->size(); };
  for (int time = 0; time < 2; ++time) {  // what came back starts anew
    cloud.setDocuments({{.id = 1, .title = "Log"}});
    for (int pass = 0; pass < 2; ++pass) EXPECT_TRUE(wiki.pass(context).documents);
    EXPECT_EQ(count(), 40u);
    EXPECT_THAT(wiki.copyFault(context), testing::HasSubstr("39 documents"));
    EXPECT_TRUE(bridge->database().run({"UPDATE document_copies SET missing_since = '2020-01-01T00:00:00Z'"}))
        << "a thousand years";
    if (time == 0) cloud.setDocuments(documents);
    EXPECT_TRUE(wiki.pass(context).documents);
    EXPECT_EQ(count(), time == 0 ? 40u : 1u);
    EXPECT_EQ(wiki.copyFault(context), "");
  }
  EXPECT_EQ(files::read(bridge.folder() / "data" / "cache.db-wal")->find("Log"), std::string::npos);
}

TEST_F(Sync, ABadConfigurationRecordNeverReplacesAGoodOne) {
  auto syncRuleset = [](Bridge& bridge, const Context& context) {
    auto check = [](std::string_view body) { return body == "good" ? Result<>() : fail("no rules"); };
    return syncPermissionRuleset(bridge, context, check);
  };
  struct Case {
    std::string_view path;
    std::string good, bad, error;
    Result<std::int64_t> (*sync)(Bridge&, const Context&);
    Result<std::string> (*read)(Database&, const Context&, const Account&);
  } cases[] = {
      {product::cloud::permissionRuleset, "good", "bad", "invalid permission ruleset (keeping last-good): no rules",
       syncRuleset, permissionRulesetOf},
      {product::cloud::commandLineTools, R"([{"name":"x"}])", R"([1])",
       "invalid cli tools catalog (keeping last-good): an object expected at position 1", syncCLITools,
       commandLineToolsOf},
      {product::cloud::systemPrompt, " Be kind. ", "", "", syncSystemPrompt, systemPromptOf},
  };
  for (const auto& [path, good, bad, error, sync, read] : cases) {
    cloud.setConfiguration(path, 4, good);
    EXPECT_EQ(sync(*bridge, context), 4) << path;
    cloud.setConfiguration(path, 5, bad);
    auto synced = sync(*bridge, context);
    EXPECT_EQ(synced ? "" : synced.error().text(), error);
    EXPECT_EQ(read(bridge->database(), context, accountOf(*bridge->config())), good);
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

TEST_F(Sync, ItsStateTellsPagesWhatHasHappened) {
  auto state = [&] { return json::Value::parse(fakes::call(wiki.room(), "GET", "/wiki/state").body); };
  EXPECT_EQ(state()["syncing"], true);  // the first pass is still to come
  EXPECT_EQ(state()["arriving"], true);
  EXPECT_TRUE(wiki.pass(context).documents);
  auto before = state();
  EXPECT_EQ(before["syncing"], false);
  EXPECT_EQ(before["arriving"], false);
  EXPECT_EQ(before["sync_error"], "");
  EXPECT_EQ(before["sign_in_expired"], false);

  tool("pelora_update_document", {{"id", 1}, {"title", "Changed by an agent"}});
  EXPECT_GT(state()["last_change"], before["last_change"]);

  cloud.replace(std::string(product::cloud::documents), fakes::answers(401));
  EXPECT_FALSE(wiki.pass(context).documents);
  EXPECT_EQ(state()["sync_error"], "the sign-in has expired - open Pelora Desktop and sign in again");
  EXPECT_EQ(state()["sign_in_expired"], true);

  EXPECT_EQ(state()["account"], before["account"]);
  (void)bridge->configuration().update([](Config& config) { ++config.tenantID; });
  EXPECT_NE(state()["account"], before["account"]);

  fs::path file = before["config_file"].get<std::string>();
  EXPECT_EQ(before["write_enabled"], true);
  ASSERT_TRUE(
      files::replace(file, text::replaceAll(files::read(file).value(), R"("write_enabled": true)", R"("x": 1)")));
  bridge->configuration().refresh();  // as the daemon does before each request
  EXPECT_EQ(state()["write_enabled"], false);
  ASSERT_TRUE(files::replace(file, "{"));
  bridge->configuration().refresh();
  EXPECT_EQ(state()["config_error"], file.string() + ": unexpected end at position 1");
}

TEST_F(Sync, AnOutageThatOnlyAPageHasNoticedIsSoonOver) {
  ASSERT_TRUE(bridge->tasks().start("wiki sync", wiki.room(10ms).loops.front().work));
  const auto patience = context.within(20s);
  while (!wiki.isUpToDate()) ASSERT_TRUE(patience.sleep(10ms));
  cloud.replace(std::string(product::cloud::documents), fakes::answers(503));
  EXPECT_FALSE(wiki.pass(context).documents);
  cloud.replace(std::string(product::cloud::documents));
  while (!wiki.isUpToDate()) ASSERT_TRUE(patience.sleep(10ms));
}

TEST_F(Sync, ASilentCloudDoesNotHoldUpTheEnd) {
  cloud.replace(std::string(product::cloud::documents), fakes::hangs());
  std::thread caller([&] { EXPECT_EQ(fakes::call(wiki.room(), "POST", "/sync").status, 206); });
  cloud.calls(product::cloud::documents, 1);
  bridge->requestShutdown();
  caller.join();
}

// A large wiki is a hundred megabytes, every five minutes.
TEST_F(Sync, AListThatHasNotChangedIsNotSentAgain) {
  std::string tag = "\"one\"", title = "Plan";
  auto list = [&](http::Request& request, http::ResponseWriter& reply) {
    if (request.method == "POST") return http::writeJSONText(reply, 200, "{}");
    reply.headers().set("ETag", tag);
    if (request.headers.get("If-None-Match") == tag) return reply.start(304);
    http::writeJSON(reply, 200, json::Value{{{"ID", 1}, {"Title", title}, {"Body", ""}}});
  };
  cloud.replace(std::string(product::cloud::documents), list);
  cloud.replace(std::string(product::cloud::documents) + "{id}", list);
  auto known = [&] {
    EXPECT_EQ(syncDocuments(*bridge, context), 1);
    return std::string(cloud.calls(product::cloud::documents).back().headers.get("If-None-Match"));
  };
  EXPECT_EQ(known(), "");
  EXPECT_EQ(known(), tag);
  auto before = std::exchange(tag, "\"two\"");
  EXPECT_EQ(known(), before);
  EXPECT_EQ(known(), tag);
  // What was written here is taken back in the cloud, so that its list is the same as before.
  EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"title", "Idea"}}), "Document 1 updated.");
  EXPECT_EQ(titles(), "Idea;");
  EXPECT_EQ(known(), "");
  EXPECT_EQ(titles(), "Plan;");
  EXPECT_EQ(known(), tag);
  auto last = cloud.calls(product::cloud::documents).back();
  EXPECT_NE(last.headers.get("Accept-Encoding").find("gzip"), std::string::npos) << "on a train it would never arrive";
}

// An agent that reads a document next would write the older text into the cloud.
TEST_F(Sync, WhatIsNewerThanTheListStays) {
  ASSERT_TRUE(syncDocuments(*bridge, context));
  auto others = Database::open(bridge.folder() / "data" / "cache.db").value();  // of another process
  auto account = accountOf(*bridge->config());
  cloud.replace(std::string(product::cloud::documents), [&](http::Request& request, http::ResponseWriter& reply) {
    if (request.method == "POST") return http::writeJSONText(reply, 200, "{}");
    EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"title", "New plan"}}), "Document 1 updated.");
    auto later = DocumentWriter::begin(*others, context, account).value();
    EXPECT_TRUE(later.put({.id = 1, .title = "New plan", .updatedAt = "2026-01-02T00:00:00Z"}));
    EXPECT_TRUE(later.put({.id = 4, .title = "Newest", .updatedAt = "2026-01-01T00:00:00Z"}));
    EXPECT_TRUE(later.finish());
    http::writeJSONText(reply, 200, R"([{"ID":1,"Title":"Older","Body":""},{"ID":2,"Title":"Holidays","Body":"changed"},
                                        {"ID":4,"Title":"Older","Body":""}])");
  });
  EXPECT_EQ(syncDocuments(*bridge, context), 3);
  EXPECT_EQ(titles(), "New plan;Newest;");
}

TEST_F(Sync, OnePassRunsAtATimeAndEachCallerGetsALaterOne) {
  std::atomic<int> running = 0, added = 0, calls = 0;
  cloud.replace(std::string(product::cloud::documents), [&](http::Request&, http::ResponseWriter& reply) {
    EXPECT_EQ(running++, 0);
    ++calls;
    std::string list = R"([{"ID":1,"Body":""})";
    for (int id = added; id > 0; --id) list += fmt::format(R"(,{{"ID":{},"Body":""}})", 1 + id);
    std::this_thread::yield();
    --running;
    http::writeJSONText(reply, 200, list + "]");
  });
  std::vector<std::thread> callers;
  for (int i = 0; i < 8; ++i) {
    callers.emplace_back([&] {
      for (int round = 0; round < 5; ++round) {
        auto mine = ++added;
        EXPECT_GE(wiki.pass(context).documents.value(), 1 + mine);
      }
    });
  }
  for (auto& caller : callers) caller.join();
  EXPECT_LE(calls, 40);
}

TEST_F(Sync, APassThatThrowsIsFollowedByOthers) {
  Passes passes(*bridge);
  auto failed = passes.run(context, Clock::now(), [](auto&) -> Passed { throw std::bad_alloc(); });
  EXPECT_EQ(failed.documents.error().text(), "internal error");
  EXPECT_FALSE(passes.progress().running);
  EXPECT_EQ(passes.run(context.within(5s), Clock::now(), [](auto&) { return Passed{7, 1}; }).documents, 7);
}

// Rows of one account must never show up under another that signed in while they were on their way.
TEST_F(Sync, APassKeepsTheAccountItBeganWith) {
  cloud.replace(std::string(product::cloud::documents), [&](http::Request&, http::ResponseWriter& reply) {
    (void)bridge->configuration().update([](Config& config) { config.userID = 8; });
    (void)reply.write(R"([{"ID":1,"Body":"private"}])");
  });
  EXPECT_EQ(syncDocuments(*bridge, context), 1);
  EXPECT_EQ(titles(), "");
}

TEST_F(Sync, WhoSignsInNeedNotWaitForAnothersPass) {
  cloud.setConfiguration(product::cloud::systemPrompt, 1, "You work for the harbour.");
  wiki.sync(context);
  ASSERT_NE(titles(), "");
  auto first = accountOf(*bridge->config());
  cloud.replace(std::string(product::cloud::documents), fakes::hangs());
  Result<std::int64_t> passed = 0;
  std::thread running([&] { passed = wiki.pass(context).documents; });
  cloud.calls(product::cloud::documents, 2);

  cloud.signIn("other", 8);
  cloud.replace(std::string(product::cloud::documents));
  cloud.replace(std::string(product::cloud::systemPrompt), fakes::answers(500));
  ASSERT_TRUE(bridge->configuration().update([](Config& config) {
    config.accessToken = "other";
    config.userID = 8;
  }));
  EXPECT_EQ(wiki.pass(context).documents, 0);
  running.join();
  EXPECT_EQ(passed.error().text(), "another account has signed in");
  EXPECT_EQ(titles(), "");
  auto& database = bridge->database();
  EXPECT_EQ(systemPromptOf(database, context, accountOf(*bridge->config())), "");
  EXPECT_EQ(systemPromptOf(database, context, first), "You work for the harbour.");
}

// Else people hear that a full wiki is empty, or to try again for ever.
TEST_F(Sync, ListsSayWhyDocumentsAreMissing) {
  const std::pair<const char*, json::Value> lists[] = {{"pelora_search", {{"query", "plan"}}},
                                                       {"pelora_list_recent", {}},
                                                       {"pelora_list_documents", {}},
                                                       {"pelora_list_spaces", {}}};
  auto expect = [&](std::string_view remark) {
    for (const auto& [name, arguments] : lists) EXPECT_TRUE(tool(name, arguments).ends_with(remark)) << name << remark;
  };
  // The tools are those of an agent: a process of its own, which copies nothing.
  expect(
      "Something may be missing here, as the wiki can't be copied to this computer: Pelora isn't running - open "
      "Pelora Desktop");
  {
    auto outOfReach = fakes::need(files::lock(context, daemon_lock::fileOf(bridge->configuration())));
    expect("The wiki is still being copied to this computer, so something may be missing here. Try again in a moment.");
  }
  Wiki daemon(*bridge, {});
  http::RouteTable routes;
  auto room = daemon.room();
  for (const auto& route : room.routes) ASSERT_TRUE(routes.add(route));
  http::Server server(http::guarded(routes));
  ASSERT_TRUE(server.listen("127.0.0.1", 0));
  ASSERT_TRUE(bridge->configuration().savePort(server.port()));
  cloud.replace(std::string(product::cloud::documents), fakes::answers(401));
  EXPECT_FALSE(daemon.pass(context).documents);
  expect("can't be copied to this computer: the sign-in has expired - open Pelora Desktop and sign in again");
  cloud.replace(std::string(product::cloud::documents));
  EXPECT_TRUE(daemon.pass(context).documents);
  for (const auto& [name, arguments] : lists)
    EXPECT_EQ(tool(name, arguments).find("copied"), std::string::npos) << name;

  cloud.replace(std::string(product::cloud::documents), fakes::answers(401));
  EXPECT_FALSE(daemon.pass(context).documents);
  expect("may be missing here: the sign-in has expired - open Pelora Desktop and sign in again");
  bridge->tasks().stop();  // before the daemon's wiki goes
}

void loseDatabase(fakes::TestBridge& bridge) {
  fs::remove(bridge.folder() / "data" / "cache.db-wal");
  fs::remove(bridge.folder() / "data" / "cache.db");
  EXPECT_TRUE(bridge->database().run({"DELETE FROM spaces"}));  // whoever writes sees it at once
}

TEST_F(Sync, ACopyIsOnlyCompleteInTheDatabaseInWhichItWasBegun) {
  auto& database = bridge->database();
  auto account = accountOf(*bridge->config());
  auto writer = DocumentWriter::begin(database, context, account).value();
  EXPECT_TRUE(writer.put({.id = 1}));
  EXPECT_TRUE(writer.store());
  loseDatabase(bridge);
  EXPECT_TRUE(DocumentWriter::begin(database, context, account));  // by another process
  auto finished = writer.finish();
  EXPECT_TRUE(!finished && finished.error().is(errors::damaged));
}

TEST_F(Sync, DocumentsThatWereLostWithADamagedDatabaseComeAgain) {
  ASSERT_TRUE(wiki.pass(context).documents);
  auto calls = cloud.calls(product::cloud::documents).size();
  auto before = titles();
  loseDatabase(bridge);
  EXPECT_NE(tool("pelora_list_recent", json::Value::object()).find("still being copied"), std::string::npos);
  cloud.calls(product::cloud::documents, calls + 1);
  ASSERT_TRUE(wiki.pass(context).documents);
  EXPECT_EQ(titles(), before);
}

TEST_F(Sync, NobodySignedInIsNoEmptyWiki) {
  ASSERT_TRUE(wiki.pass(context).documents);
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  const std::pair<const char*, json::Value> calls[] = {
      {"pelora_search", {{"query", "plan"}}}, {"pelora_list_recent", {}},
      {"pelora_list_documents", {}},          {"pelora_list_spaces", {}},
      {"pelora_read_doc", {{"id", 1}}},       {"pelora_create_document", {{"title", "x"}, {"markdown", ""}}},
  };
  for (const auto& [name, arguments] : calls) {
    EXPECT_TRUE(tool(name, arguments).starts_with("error: nobody is signed in")) << name;
  }
  EXPECT_FALSE(wiki.pass(context).documents);
}

}  // namespace
}  // namespace pelora::wiki

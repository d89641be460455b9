#include "wiki/document_cache.h"

#include <fstream>

#include "sample_documents.h"

namespace pelora::wiki {
namespace {

using Ids = std::vector<std::int64_t>;

const std::vector<Document> documents = {
    {.id = 1,
     .title = "Plan",
     .spaceID = 5,
     .createdBy = 7,
     .createdAt = "2026-01-10T08:00:00Z",
     .updatedAt = "2026-03-01T00:00:00Z"},
    {.id = 2,
     .title = "Notes",
     .summary = "what we said",
     .createdBy = 8,
     .createdAt = "2026-02-10T08:00:00+02:00",
     .updatedAt = "2026-03-03T01:00:00+02:00"},
    {.id = 3,
     .title = "Old",
     .archived = true,
     .createdAt = "2026-02-11T08:00:00Z",
     .updatedAt = "2026-03-09T00:00:00Z"},
    {.id = 4,
     .title = "Budget",
     .spaceID = 5,
     .createdBy = 8,
     .createdAt = "2026-02-12T08:00:00Z",
     .updatedAt = "2026-03-03T00:00:00Z"},
    {.id = 5, .title = "Import", .updatedAt = "2026-01-01T00:00:00Z"},
};

TEST_F(WikiTest, ListsWhatChangedLast) {
  sync(documents);
  sync({service, 3, 8}, {{.id = 6, .updatedAt = "2026-04-01T00:00:00Z"}});
  auto recent = listRecent(*bridge, context, 3).value();
  EXPECT_EQ(idsOf(recent), (Ids{4, 2, 1})) << "neither the archived one nor another user's";
  EXPECT_EQ(json::encode(recent[1]),
            R"({"id":2,"title":"Notes","snippet":"what we said","updated":"2026-03-02T23:00:00Z"})");
  EXPECT_EQ(idsOf(listRecent(*bridge, context, 0, 5).value()), (Ids{4, 1}));
}

TEST_F(WikiTest, CountsAllThatPassAFilter) {
  sync(documents);
  const std::tuple<DocumentFilter, int, std::int64_t, Ids> cases[] = {
      {{}, 2, 4, {4, 2}},
      {{.spaceID = 5}, 0, 2, {4, 1}},
      {{.createdByMe = true}, 0, 1, {1}},
      {{.createdAfter = "2026-02-10"}, 0, 2, {4, 2}},
      {{.createdBefore = "2026-02-10"}, 0, 1, {1}},
      {{.createdAfter = "2026-02-10T06:00:00Z", .createdBefore = "2026-02-12T10:00:00+02:00"}, 0, 1, {2}},
  };
  for (const auto& [filter, limit, total, ids] : cases) {
    auto list = listDocuments(*bridge, context, filter, limit);
    ASSERT_TRUE(list) << list.error().text();
    EXPECT_EQ(list->total, total);
    EXPECT_EQ(idsOf(list->documents), ids);
  }
  auto unclear = listDocuments(*bridge, context, {.createdAfter = "last week"}, 0);
  ASSERT_FALSE(unclear);
  EXPECT_EQ(unclear.error().text(), "created_after: a date like 2026-03-04 is expected");
}

TEST_F(WikiTest, ReadsOneDocument) {
  sync({{.id = 9,
         .title = "Plan",
         .body = R"({"type":"doc","content":[{"type":"paragraph","content":[{"type":"text","text":"Hello"}]}]})",
         .updatedAt = "2026-03-01T00:00:00Z"}});
  EXPECT_EQ(readDoc(*bridge, context, 9)->bodyText, "Hello");
  auto missing = readDoc(*bridge, context, 10);
  ASSERT_FALSE(missing);
  EXPECT_EQ(missing.error().text(), "document 10 not found in local cache - sync may be pending");
}

TEST_F(WikiTest, ListsSpacesByName) {
  auto account = accountOf(*bridge->config());
  ASSERT_TRUE(storeSpaces(bridge->database(), context, account, {{1, "gone", "g"}}));
  ASSERT_TRUE(storeSpaces(bridge->database(), context, account, {{4, "Sales", "s"}, {2, "engineering", "e"}}));
  EXPECT_EQ(json::encode(listSpaces(*bridge, context).value()),
            R"([{"id":2,"name":"engineering","slug":"e"},{"id":4,"name":"Sales","slug":"s"}])");
}

TEST_F(WikiTest, ACompletePassRemovesWhatIsGone) {
  sync(documents);
  sync({service, 4, 7}, documents);
  auto writer = DocumentWriter::begin(bridge->database(), context, accountOf(*bridge->config())).value();
  ASSERT_TRUE(writer.put(documents[0]));
  ASSERT_TRUE(writer.put({.id = 8, .updatedAt = "2026-03-01T00:00:00Z"}));
  ASSERT_TRUE(writer.store());
  EXPECT_TRUE(readDoc(*bridge, context, 8));
  EXPECT_TRUE(readDoc(*bridge, context, 2)) << "the cloud hasn't told everything yet";

  sync({{.id = 30, .updatedAt = "2026-03-01T00:00:00Z"}, documents[1]});  // meanwhile, by somebody else
  ASSERT_TRUE(writer.finish());
  EXPECT_EQ(idsOf(listRecent(*bridge, context, 0).value()), (Ids{30}));

  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.tenantID = 4; }));
  EXPECT_EQ(listDocuments(*bridge, context, {}, 0)->total, 4);
}

TEST_F(WikiTest, UnchangedDocumentsAreNotWritten) {
  std::vector<Document> many;
  for (int id = 1; id <= 2500; ++id) many.push_back({.id = id, .title = "Plan", .updatedAt = "2026-03-01T00:00:00Z"});
  sync(many);
  EXPECT_EQ(listDocuments(*bridge, context, {}, 0)->total, 2500);
  auto busy = bridge->database().transact([&](auto&) -> Result<> {
    sync(many);  // would be refused here if it had to write
    return {};
  });
  EXPECT_TRUE(busy);
}

// Else the wiki stays empty until somebody changes a document in the cloud.
TEST(DocumentCopies, AreNoneOnceADamagedDatabaseHasBeenReplaced) {
  fakes::Folder folder;
  auto open = [&] { return std::make_unique<fakes::TestBridge>(std::vector{schema()}, nullptr, folder.path()); };
  auto bridge = open();
  auto account = accountOf(*(*bridge)->config());
  auto writer = DocumentWriter::begin((*bridge)->database(), Context(), account).value();
  ASSERT_TRUE(writer.put(page(1, "Plan")));
  ASSERT_TRUE(writer.finish("tag"));
  std::int64_t place = 0;
  const Query documents = {"SELECT rootpage FROM sqlite_schema WHERE name = 'documents'"};
  ASSERT_TRUE((*bridge)->database().read(Context(), documents, into(place, numberOf(0))));
  bridge.reset();
  std::fstream(folder.path() / "data" / "cache.db")
      .seekp((place - 1) * 4096)
      .write(std::string(4096, 'x').data(), 4096);

  bridge = open();
  auto& database = (*bridge)->database();
  EXPECT_EQ(listRecent(**bridge, Context(), 0).value().size(), 0u);
  EXPECT_EQ(copyOf(database, Context(), account).value(), std::nullopt);
  EXPECT_EQ(DocumentWriter::begin(database, Context(), account).value().tag(), "");
}

// The copies belonged to nobody, and come again. What the user has written doesn't.
TEST(Schema, BringsFilesWithoutNumbersUpToDate) {
  fakes::Folder folder;
  auto database = Database::open(folder.path() / "cache.db").value();
  auto run = [&](std::string_view statement) {
    auto done = database->run({statement});
    EXPECT_TRUE(done) << statement << ": " << done.error().text();
  };
  run("CREATE TABLE documents (id INTEGER PRIMARY KEY, tenant_id INTEGER, title TEXT)");
  run("CREATE VIRTUAL TABLE documents_fts USING fts5 (title, content='documents', content_rowid='id')");
  run("CREATE TRIGGER documents_removed AFTER DELETE ON documents BEGIN SELECT no_such(); END");
  for (auto cache : {"system_prompt_cache", "permission_ruleset_cache", "synced_tools_cache"}) {
    run(fmt::format("CREATE TABLE {} (id INTEGER PRIMARY KEY CHECK (id = 1), version INTEGER, body TEXT)", cache));
    run(fmt::format("INSERT INTO {} VALUES (1, 1, 'old')", cache));
  }
  run(R"(CREATE TABLE pending_messages (id INTEGER PRIMARY KEY AUTOINCREMENT, conversation_id TEXT NOT NULL,
           role TEXT NOT NULL, content TEXT NOT NULL, model TEXT, client_msg_id TEXT, created_at TEXT NOT NULL))");
  run("INSERT INTO pending_messages (conversation_id, role, content, created_at) VALUES ('1', 'user', 'Hello', '')");

  // The second time as builds left them that had today's tables, but no numbers yet.
  auto first = schema();
  first.steps.resize(1);
  for (int start = 0; start < 2; ++start) {
    auto prepared = database->prepare({first});
    ASSERT_TRUE(prepared) << prepared.error().text();
    std::vector<std::string> waiting;
    ASSERT_TRUE(database->read(Context(), {"SELECT content FROM pending_messages WHERE service IS NULL"},
                               into(waiting, textOf(0))));
    EXPECT_EQ(waiting, std::vector<std::string>{"Hello"});
    for (auto cache : {"system_prompt_cache", "permission_ruleset_cache", "synced_tools_cache"}) {
      run(fmt::format("INSERT INTO {} (service, tenant_id, user_id, body) VALUES ('s', 1, 2, 'new')", cache));
    }
    EXPECT_TRUE(storeDocument(*database, Context(), {.service = "s"}, page(1, "Plan")));
    run("DELETE FROM documents");
    EXPECT_TRUE(storeDocument(*database, Context(), {.service = "s"}, page(1, "Plan")));
    run("DROP TABLE wiki_step_1");
    run("DROP TABLE wiki_copies_step_1");
    run("DROP TABLE wiki_copies_step_2");
    run("DROP TABLE wiki_copies_step_3");
    run("DROP TABLE wiki_copies_step_4");
  }
}

}  // namespace
}  // namespace pelora::wiki

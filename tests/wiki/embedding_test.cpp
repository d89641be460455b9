#include "fake_embedding_server.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "sample_documents.h"
#include "wiki/wiki.h"

namespace pelora::wiki {
namespace {

using Ids = std::vector<std::int64_t>;
using Texts = std::vector<std::string>;

class EmbeddingTest : public WikiTest {
 protected:
  Result<> refresh(const std::string& model = "Tiny-Embedding") {
    return memory.refresh(bridge->database(), context, accountOf(*bridge->config()), server, model);
  }

  Texts asked() {
    Texts texts;
    while (auto text = server.inputs.poll()) texts.push_back(*text);
    return texts;
  }

  fakes::Recorder call(std::string method, std::string body) {
    return fakes::call(wiki.room(), std::move(method), "/local-models/embedding", std::move(body));
  }

  const Context patience = fakes::patience();
  FakeEmbeddingServer server;
  VectorMemory memory;
  Wiki wiki{*bridge, {}, &server};
};

TEST(PackedVector, KeepsDirections) {
  const std::vector<float> east = {2, 0, 0.5f}, north = {0, 1, 0}, northEast = {1, 1, 0.25f};
  EXPECT_NEAR(similarity(packVector(east), packVector(east)), 1, 0.01);
  EXPECT_NEAR(similarity(packVector(east), packVector(north)), 0, 0.01);
  EXPECT_NEAR(similarity(packVector(east), packVector(northEast)), 0.72, 0.01);
  EXPECT_EQ(similarity(packVector(east), packVector({1, 0})), 0) << "of another model";
}

TEST_F(EmbeddingTest, OnlyWhatIsNewIsEmbedded) {
  const std::string longText(2000, 'x');
  sync({page(1, "Boats", longText), page(2, "Soup"), page(3, {})});
  ASSERT_TRUE(refresh());
  EXPECT_EQ(asked(), (Texts{"Boats\n" + longText.substr(0, 1200), "Soup\n"}));

  server.started.poll();
  sync({page(1, "Boats", longText + "more"), page(2, "Soup")});
  ASSERT_TRUE(refresh());
  EXPECT_FALSE(server.started.poll()) << "nothing to do, so no model is loaded";

  sync({page(1, "Ferries", longText), page(2, "Soup")});
  ASSERT_TRUE(refresh());
  EXPECT_EQ(asked(), (Texts{"Ferries\n" + longText.substr(0, 1200)}));
  ASSERT_TRUE(refresh("Another-Embedding"));
  EXPECT_EQ(asked().size(), 2u);
  server.edition = ", updated";
  ASSERT_TRUE(refresh("Another-Embedding"));
  EXPECT_EQ(asked().size(), 2u);
}

TEST_F(EmbeddingTest, TooLongTextsAreHalvedAndOddOnesPassedOver) {
  server.longestInput = 400;
  sync({page(1, "Long", std::string(1000, 'x')), page(2, "unspeakable"), page(3, "Soup")});
  EXPECT_TRUE(refresh());
  auto texts = asked();
  ASSERT_EQ(texts.size(), 3u);
  EXPECT_EQ(texts[0].size(), (5u + 1000) / 4);
  EXPECT_EQ(texts[2], "Soup\n");
}

TEST_F(EmbeddingTest, ARefreshDuringAPassMeansOneMore) {
  server.beforeAnswer = [this, calls = std::make_shared<std::atomic<int>>(0)] {
    if ((*calls)++ > 0) return;
    sync({page(1, "Boats"), page(2, "Soup")});
    for (int i = 0; i < 3; ++i) wiki.embeddings().refresh();
  };
  sync({page(1, "Boats")});
  wiki.embeddings().refresh();
  EXPECT_EQ(server.inputs.pop(patience), "Boats\n");
  EXPECT_EQ(server.inputs.pop(patience), "Soup\n");
}

TEST_F(EmbeddingTest, MeaningJoinsTheWordsOnceAModelIsWarm) {
  auto hidden = page(4, "The other ferry");
  hidden.archived = true;
  sync({page(1, "Crossing", "The ferry leaves at nine."), page(2, "Lunch", "soup and bread"),
        page(3, "Where to catch a boat", "At the harbour."), hidden});
  ASSERT_TRUE(refresh());
  server.stop();
  server.started.poll();
  EXPECT_EQ(idsOf(*wiki.search(context, "ferry", 2)), (Ids{1}));
  EXPECT_EQ(server.started.pop(patience), "Tiny-Embedding") << "for the next search";
  EXPECT_EQ(idsOf(*wiki.search(context, "ferry", 2)), (Ids{1, 3}));

  const std::function<void(Config&)> waysToSwitchOff[] = {
      [](Config& config) { config.localModelsDisabled = true; },
      [](Config& config) { config.localModelsDisabled = false, config.embeddingModel = "disabled"; },
  };
  for (const auto& switchOff : waysToSwitchOff) {
    ASSERT_TRUE(bridge->configuration().update(switchOff));
    EXPECT_EQ(idsOf(*wiki.search(context, "ferry", 2)), (Ids{1}));
  }
}

TEST_F(EmbeddingTest, WhoWouldFindNothingWaitsForTheModel) {
  sync({page(1, "Crossing", "The ferry leaves at nine."), page(2, "Lunch", "soup and bread")});
  ASSERT_TRUE(refresh());
  server.stop();
  EXPECT_EQ(idsOf(*wiki.search(context, "harbour", 5, 0, true)), (Ids{1, 2}));

  // The tools of an agent are a process of its own, which asks the daemon.
  Wiki ofAgent(*bridge, {});
  EXPECT_EQ(idsOf(*ofAgent.search(context, "harbour", 5, 0, true)), Ids()) << "without a daemon";
  http::RouteTable routes;
  auto room = wiki.room();
  for (const auto& route : room.routes) ASSERT_TRUE(routes.add(route));
  http::Server daemon(http::guarded(routes));
  ASSERT_TRUE(daemon.listen());
  ASSERT_TRUE(bridge->configuration().savePort(daemon.port()));
  server.stop();
  EXPECT_EQ(idsOf(*ofAgent.search(context, "harbour", 5, 0, true)), (Ids{1, 2}));
  EXPECT_EQ(idsOf(*ofAgent.search(context, "soup or a boat", 5)), (Ids{2, 1}));
}

// It takes one text after the other, and there may be a hundred thousand. After most starts there are a few.
TEST_F(EmbeddingTest, OnlyWhoWouldFindNothingWaitsForAModelThatIsBusyWithDocuments) {
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.apiBase = "http://127.0.0.1:9"; }));
  sync({page(1, "Ferry")});
  ASSERT_TRUE(refresh());
  asked();
  Context searched;
  server.beforeAnswer = [searched, isFirst = std::make_shared<std::atomic<bool>>(true)] {
    if (isFirst->exchange(false)) (void)searched.sleep(1h);
  };
  sync({page(1, "Ferry"), page(2, "Boat")});
  EXPECT_FALSE(wiki.pass(context).documents) << "the service is away, which the model doesn't need";
  EXPECT_EQ(server.inputs.pop(patience), "Boat\n");
  EXPECT_EQ(idsOf(*wiki.search(context, "ferry", 2, 0, true)), (Ids{1}));
  EXPECT_FALSE(server.inputs.poll());
  EXPECT_EQ(idsOf(*wiki.search(context, "harbour", 2, 0, true)), (Ids{1}));
  EXPECT_THAT(fakes::call(wiki.room(), "GET", "/wiki/state").body, testing::HasSubstr(R"("preparing":"meanings")"));
  searched.cancel();
}

// The database gives the row of the last document that was removed to the next new one.
TEST_F(EmbeddingTest, ANewDocumentIsNotFoundByTheMeaningOfAnother) {
  sync({page(1, "soup"), page(2, "ferry")});
  ASSERT_TRUE(refresh());
  auto nearest = [&] {
    return *memory.nearest(bridge->database(), context, accountOf(*bridge->config()), "Tiny-Embedding",
                           packVector({1, 0, 0}), 5, 0);
  };
  EXPECT_EQ(nearest(), (Ids{2, 1}));
  sync({page(1, "soup")});
  sync({page(1, "soup"), page(3, "invoice")});
  EXPECT_EQ(nearest(), (Ids{1}));
}

TEST_F(EmbeddingTest, AWordWithoutAMeaningFindsNothing) {
  std::vector<Document> documents = {page(99, "ferry")};
  for (int id = 1; id <= 30; ++id) documents.push_back(page(id, id % 2 ? "soup" : "tax"));
  sync(documents);
  ASSERT_TRUE(refresh());
  EXPECT_EQ(idsOf(*wiki.search(context, "harbour", 50)), (Ids{99}));
  EXPECT_EQ(idsOf(*wiki.search(context, "zanzibar", 50)), Ids());
}

TEST_F(EmbeddingTest, ASearchKnowsVectorsThatCameAfterTheFirst) {
  auto nearestToBoats = [&] {
    return *memory.nearest(bridge->database(), context, accountOf(*bridge->config()), "Tiny-Embedding",
                           packVector({1, 0, 0}), 1, 0);
  };
  sync({page(1, "soup and boat"), page(2, "soup")});
  ASSERT_TRUE(refresh());
  EXPECT_EQ(nearestToBoats(), (Ids{1}));
  sync({page(1, "soup and boat"), page(2, "ferry"), page(3, "lunch")});
  ASSERT_TRUE(refresh());
  EXPECT_EQ(nearestToBoats(), (Ids{2})) << "changed";
  sync({page(1, "soup and boat"), page(3, "harbour")});
  ASSERT_TRUE(refresh());
  EXPECT_EQ(nearestToBoats(), (Ids{3})) << "the other one is gone";
}

TEST_F(EmbeddingTest, TheModelCanBeChosen) {
  const std::tuple<const char*, const char*, int, const char*> cases[] = {
      {"PUT", R"({"model":" Tiny-Embedding "})", 200, R"({"model":"Tiny-Embedding"})"},
      {"GET", "", 200, R"({"model":"Tiny-Embedding"})"},
      {"POST", R"({"model":"other"})", 400, R"({"error":"model not installed: other"})"},
      {"POST", R"({"model":"disabled"})", 200, R"({"model":"disabled"})"},
      {"PUT", "{}", 200, R"({"model":""})"},
      {"DELETE", "", 405, R"({"error":"GET or PUT only"})"},
  };
  for (const auto& [method, body, status, answer] : cases) {
    auto reply = call(method, body);
    EXPECT_EQ(reply.status, status) << body;
    EXPECT_EQ(reply.body, std::string(answer) + "\n") << body;
  }
  EXPECT_EQ(call("PUT", "{").status, 400);

  sync({page(1, "Boats")});
  server.warm = true;
  EXPECT_EQ(call("PUT", R"({"model":"Tiny-Embedding"})").status, 200);
  EXPECT_EQ(server.inputs.pop(patience), "Boats\n");
}

}  // namespace
}  // namespace pelora::wiki

#include "wiki/document_search.h"

#include "sample_documents.h"

namespace pelora::wiki {
namespace {

using Ids = std::vector<std::int64_t>;

TEST(SanitizeFTSQuery, KeepsWordsOfMoreThanOneLetter) {
  const std::pair<const char*, const char*> cases[] = {
      {"what's new in Q3 (final)?", "what OR new OR in OR Q3 OR final"},
      {"release notes 2024", "release OR notes OR 2024"},
      {"a b c", ""},
      {"C++ & C#", ""},
      {"", ""},
  };
  for (const auto& [text, query] : cases) EXPECT_EQ(sanitizeFTSQuery(text), query) << text;
}

TEST_F(WikiTest, FindsWhatTheUserMeans) {
  sync({
      page(1, "Release plan", "We ship every second Tuesday."),
      page(2, "Minutes", "The release was discussed. Releasing more often was refused."),
      page(3, "Übergabe", "Müller übernimmt die Schlüssel."),
      page(4, "Languages", "Most of it is written in C++ these days."),
      page(5, "Lunch", "Soup on Monday."),
  });
  const std::pair<const char*, Ids> cases[] = {
      {"release", {1, 2}},                     // a title counts more
      {"released refusal", {2}},               // any form of a word, all words
      {"title:release", {1}},                  // the index's own syntax
      {"the release?", {2, 1}},                // no such syntax: any of the words
      {"ship the release by friday", {1, 2}},  // nothing has all of them
      {"wie läuft die Übergabe?", {3}},
      {"C++", {4}},
      {"???", {}},
      {"", {}},
      {"\"unfinished", {}},
  };
  for (const auto& [query, ids] : cases) {
    auto hits = wiki.search(context, query, 0);
    ASSERT_TRUE(hits) << query << ": " << hits.error().text();
    EXPECT_EQ(idsOf(*hits), ids) << query;
  }
}

TEST_F(WikiTest, FindsOnlyWhatIsCurrentAndVisible) {
  auto hidden = page(2, "Release");
  hidden.archived = true;
  auto inSpace = page(3, "Release");
  inSpace.spaceID = 5;
  sync({page(1, "Release"), hidden, inSpace, page(4, "Release")});
  sync({.tenantID = 3, .userID = 8}, {page(6, "Release")});
  sync({page(1, "Release"), hidden, inSpace, page(4, "Launch")});
  EXPECT_EQ(idsOf(*wiki.search(context, "release", 0)), (Ids{1, 3}));
  EXPECT_EQ(idsOf(*wiki.search(context, "release", 1)), (Ids{1}));
  EXPECT_EQ(idsOf(*wiki.search(context, "release", 0, 5)), (Ids{3}));
  sync({});
  EXPECT_EQ(idsOf(*wiki.search(context, "release launch", 0)), (Ids{}));
}

TEST_F(WikiTest, ShowsThePlaceThatMatched) {
  std::string filler;
  for (int i = 0; i < 300; ++i) filler += "Nothing to see here.\n";
  auto empty = page(2, "Harbour");
  empty.summary = "Where ships\nsleep";
  sync({page(1, "Travel", filler + "The ferry leaves from the old\n\nharbour at nine.\n" + filler), empty});
  auto hits = *wiki.search(context, "harbour", 0);
  ASSERT_EQ(idsOf(hits), (Ids{2, 1}));
  EXPECT_EQ(hits[0].snippet, "Where ships sleep");
  EXPECT_NE(hits[1].snippet.find("from the old harbour at nine."), std::string::npos) << hits[1].snippet;
  EXPECT_LT(hits[1].snippet.size(), 300u);
}

}  // namespace
}  // namespace pelora::wiki

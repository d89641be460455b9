#include "sample_documents.h"
#include "wiki/schema.h"
#include "wiki/search_index.h"

namespace pelora::wiki {
namespace {

using Ids = std::vector<std::int64_t>;

TEST_F(WikiTest, FindsWhatTheUserMeans) {
  sync({
      page(1, "Release plan", "We ship every second Tuesday."),
      page(2, "Minutes", "The release was discussed. Releasing more often was refused."),
      page(3, "Übergabe", "Müller übernimmt die Schlüssel."),
      page(4, "Languages", "Most of it is written in C++ these days."),
      page(5, "Kantinendokumentation", "Soup on Monday."),
      page(6, "今日の会議メモ", "来週の予定を部署で話した。"),
      page(7, "คู่มือการติดตั้ง", "Setup"),
      page(8, "Office guide", "The Wi-Fi password hangs at the door. Send an email if it doesn't."),
      page(9, "Notes for v2.4.1", "Backups run at night."),
      page(10, "Neue Bahnhofstraße 7, München", "Blauer Eingang"),
      page(11, "طلب الإجازات", "شكرًا للموظّفين ّ في كل شهر"),
      page(12, "Søren, Wrocław", "Đà Nẵng, Iași, cœur, Þingvellir, Diyarbakır, İzmir, Cafe\u0301"),
      page(13, "Отчёт", "Αθήνα, Ελλάδος, 서울특별시"),
      page(14, "２０２４年度　ＡＢＣ商事の予算", "ﾃﾞｰﾀ移行, テ\u3099スク"),  // a Mac takes "デ" apart
      page(15, "שָׁלוֹם", "hand\u00ADbook"),
  });
  std::string longText = "ship";
  for (int i = 0; i < 10'000; ++i) longText += fmt::format(" OR w{}", i);
  const std::pair<std::string, Ids> cases[] = {
      {"release", {1, 2}},           // a title counts more
      {"released refusal", {2, 1}},  // any form of a word, all words first
      {"the release?", {1, 2}},      // little words are in every question
      {"\"second tuesday\"", {1}},
      {"\"tuesday second\"", {}},  // a phrase stays whole
      {"relea*", {1, 2}},          // the last word may go on
      {"releasing mor*", {2, 1}},
      {"\"every second tues*", {1}},
      {"release NOT plan", {1, 2}},  // the index's own syntax is text like any other
      {"release — plan", {1, 2}},
      {"ship the release by friday", {1, 2}},  // nothing has all of them
      {"wie läuft die Übergabe?", {3}},
      {"C++", {4}},
      {"quagga is", {}},
      {"quagga IS", {4}},  // a name
      {"会議", {6}},       // in the middle of a text without blanks
      {"部署*", {6}},
      {"署部", {}},
      {"予算　年度", {14}},  // the blank of their keyboards
      {"予算は年度末ですか？", {14}},
      {"予算年度*", {14}},
      {"2024年度", {14}},
      {"abc商事", {14}},
      {"データ", {14}},
      {"ﾃﾞｽｸ", {14}},
      {"ติดตั้ง", {7}},
      {"gabe", {3}},  // some languages put words together
      {"bergäbe*", {3}},
      {"Dokumentation", {5}},
      {"wifi password", {8}},  // people write the same in several ways
      {"wifi*", {8}},
      {"e-mail", {8}},
      {"2.4.1", {9}},
      {"strasse*", {10}},  // and not all keyboards have the same letters
      {"BAHNHOFSTRASSE", {10}},
      {"bahnhofstraße", {10}},
      {"muench*", {10}},
      {"neue bahnhofstrasse muenchen", {10}},
      {"wie laeuft die uebergabe", {3}},
      {"soren", {12}},
      {"wroclaw iasi", {12}},
      {"WROCŁAW", {12}},
      {"\"da nang\"", {12}},
      {"coeur thingvellir", {12}},
      {"diyarbakir café", {12}},
      {"izmir", {12}},
      {"отчет", {13}},
      {"αθηνα ΕΛΛΑΔΟΣ", {13}},
      {"서울*", {13}},
      {"الاجازات", {11}},
      {"أجازات*", {11}},
      {"شكرا", {11}},
      {"للموظف*", {11}},
      {"لِلمُوَظَّفينَ", {11}},
      {"שלום", {15}},
      {"handbook", {15}},
      {"???", {}},
      {"", {}},
      {"\"unfinished", {}},
      {"\"", {}},
      {"* AND (", {}},
      {std::string("soup\0tuesday", 12), {5, 1}},
      {longText, {1}},
  };
  for (const auto& [query, ids] : cases) {
    auto hits = wiki.search(context, query, 0);
    ASSERT_TRUE(hits) << query << ": " << hits.error().text();
    EXPECT_EQ(idsOf(*hits), ids) << query;
  }
}

// Agents ask with keywords, of which a page that is about something else may happen to have all.
TEST_F(WikiTest, KeywordsFindThePageThatIsAboutThem) {
  sync({
      page(1, "Vacation policy", "Everybody has 28 days of leave."),
      page(2, "Minutes", "Anna is on vacation. There is a privacy policy, and a request for a monitor."),
      page(3, "Vacation photos", "The sea"),
  });
  EXPECT_EQ(idsOf(*wiki.search(context, "vacation policy request", 0)), (Ids{2, 1, 3}));
  sync({page(1, "C++ style"), page(2, "C# notes")});
  EXPECT_EQ(idsOf(*wiki.search(context, "C++", 0)), (Ids{1, 2}));
  EXPECT_EQ(idsOf(*wiki.search(context, "c#*", 0)), (Ids{2, 1}));
}

TEST_F(WikiTest, JoinedWordsFindAlsoPagesThatHaveThemApart) {
  sync({page(1, "WLAN", "Das Passwort steht an der Tafel."), page(2, "Minutes", "Ben asked for a VPN-Zugang."),
        page(3, "Zugang zum VPN"), page(4, "Imprimantes", "Une imprimante est dans la cuisine."),
        page(5, "Réunion", "On parle de l'imprimante."), page(6, "Numbers", "Mara has the phone 4711."),
        page(7, "First day", "You get a password with your login."), page(8, "会議の予約", "中止は前日までに。"),
        page(9, "Ziele für Q3", "Die Zahlen kommen im Oktober.")});
  const std::pair<const char*, Ids> cases[] = {
      {"WLAN-Passwort", {1}},   {"VPN-Zugang", {2, 3}},   {"\"VPN-Zugang\"", {2}}, {"wlan-pass*", {1, 7}},
      {"l'imprimante", {4, 5}}, {"l’imprimante", {4, 5}}, {"Mara’s phone", {6}},   {"login/password", {7}},
      {"会議中止", {8}},        {"WLAN-Pasword", {1, 7}}, {"KX-4711", {}},         {"Q3-Zahlen", {9}},
  };
  for (const auto& [query, ids] : cases) EXPECT_EQ(idsOf(*wiki.search(context, query, 0)), ids) << query;
}

TEST_F(WikiTest, AMistypedWordIsTakenForTheNearestOneAndThatIsTold) {
  sync({page(1, "Variance", "How far values are apart."), page(2, "Étalonnage", "Comment régler la balance."),
        page(3, "Отпуск", "Заявление"), page(4, "Order KXRT", "Number 4711, made by Meier for the press KX-200."),
        page(5, "Actions"), page(6, "Next action", "Agree on dates for vacation.")});
  const std::tuple<const char*, Ids, const char*> cases[] = {
      {"vairance", {1}, R"(No page has "vairance", so "variance" was searched for.)"},
      {"vairance*", {1}, R"(No page has "vairance", so "variance" was searched for.)"},  // so far
      {"vriance", {1}, R"(No page has "vriance", so "variance" was searched for.)"},
      {"etalonage", {2}, R"(No page has "etalonage", so "etalonnage" was searched for.)"},
      {"отпусск", {3}, R"(No page has "отпусск", so "отпуск" was searched for.)"},
      {"vaction", {6}, R"(No page has "vaction", so "vacation" was searched for.)"},  // "action" is commoner
      {"variance", {1}, ""},
      {"VACTION", {6}, R"(No page has "vaction", so "vacation" was searched for.)"},
      {"K-XRT nmuber", {4}, R"(No page has "nmuber", so "number" was searched for.)"},
      {"dote", {}, ""},  // any short word has a neighbour
      {"kx200", {4}, ""},
      {"kx201", {}, ""},
      {"KXRS", {}, ""},  // somebody else's
      {"4712", {}, ""},
  };
  for (const auto& [query, ids, told] : cases) {
    std::string note;
    EXPECT_EQ(idsOf(*wiki.search(context, query, 0, 0, false, &note)), ids) << query;
    EXPECT_EQ(note, told);
  }
}

// What no page has, and what every question has, mustn't decide.
TEST_F(WikiTest, QuestionsInAnyLanguageFindThePageThatAnswersThem) {
  sync({page(1, "Congés", "Pour demander un congé, remplir le formulaire. Comment le remplir ? Voir le guide."),
        page(2, "Commentaires", "Les commentaires sont dans le wiki, et le guide aussi."),
        page(3, "Urlop", "Wniosek o urlop składa się w portalu."), page(4, "Portal", "Jak działa portal i wniosek."),
        page(5, "Vacaciones", "La solicitud se hace en el portal."),
        page(6, "Bureau", "Où est-ce que vous êtes dans une question ? Nous sommes dans le bureau."),
        page(7, "Réunion", "On parle de l'imprimante.")});
  const std::pair<const char*, std::int64_t> cases[] = {{"comment puis-je demander un congé ?", 1},
                                                        {"où est-ce que vous avez une imprimante", 7},
                                                        {"jak mogę złożyć wniosek o urlop?", 3},
                                                        {"¿cómo se hace la solicitud de vacaciones?", 5}};
  for (const auto& [question, id] : cases) EXPECT_EQ(idsOf(*wiki.search(context, question, 0)).front(), id) << question;
}

TEST_F(WikiTest, AWholeMailFindsThePageThatItIsAbout) {
  std::string mail;
  for (int i = 0; i < 150; ++i) mail += fmt::format("word{} ", i);
  sync({page(1, "Minutes", "word1 word2"), page(2, "Answered", mail), page(3, "Plan")});
  EXPECT_EQ(idsOf(*wiki.search(context, mail, 0)).front(), 2);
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
  for (int i = 0; i < 5'000; ++i) filler += "Nothing to see here.\n";
  auto empty = page(2, "Harbour");
  empty.summary = "Where ships\nsleep";
  auto manual = filler + "The ferry leaves from the old\n\nharbour at nine.\n" + filler;
  sync({page(1, "Travel", manual), empty, page(3, "Travelling", manual + filler)});
  auto hits = *wiki.search(context, "harbour", 0);
  ASSERT_EQ(idsOf(hits), (Ids{2, 1, 3}));
  EXPECT_EQ(hits[0].snippet, "Where ships sleep");
  EXPECT_NE(hits[1].snippet.find("from the old harbour at nine."), std::string::npos) << hits[1].snippet;
  EXPECT_LT(hits[1].snippet.size(), 300u);
  EXPECT_EQ(hits[2].snippet.find("harbour"), std::string::npos) << "a second manual takes too long";
  hits = *wiki.search(context, "harb*", 0);
  ASSERT_EQ(idsOf(hits), (Ids{2, 1, 3}));
  EXPECT_EQ(hits[1].snippet.find("harbour"), std::string::npos) << "a manual has too many words that begin alike";
}

// Comparing all hits takes too long where there are thousands.
TEST_F(WikiTest, AWordThatIsEverywhereFindsTitlesAndWhatIsNew) {
  std::vector<Document> documents;
  for (int id = 1; id <= 5100; ++id) documents.push_back({.id = id, .title = "Log", .body = "the day"});
  for (auto& document : documents) document.updatedAt = fmt::format("2025-01-01T{:02}:00:00Z", document.id % 20);
  auto change = [&](std::size_t id, std::string title, std::string body, std::string updated) {
    documents[id - 1].title = std::move(title);
    documents[id - 1].body = std::move(body);
    documents[id - 1].updatedAt = std::move(updated);
  };
  change(7, "Over the hills", "a walk", "2020-01-01T00:00:00Z");
  change(8, "Today", "the news", "2026-03-02T00:00:00Z");
  change(9, "Yesterday", "the paper", "2026-03-01T00:00:00Z");
  change(10, "Zebras", "the zoo", "2020-01-01T00:00:00Z");
  documents[6].spaceID = documents[8].spaceID = 5;
  documents[10].archived = true;
  sync(documents);
  const std::tuple<const char*, int, Ids> cases[] = {
      {"the", 0, {7, 8, 9}},         {"th*", 0, {7, 8, 9}}, {"the", 5, {7, 9}},   {"the zebra", 0, {10}},
      {"the quagga zebra", 0, {10}},  // nothing has all of them: the rare ones count
      {"the quagga", 5, {}},         {"pap*", 0, {9}},      {"the pap*", 5, {9}}, {"quagga zeb*", 0, {10}},
  };
  for (const auto& [query, space, ids] : cases) {
    EXPECT_EQ(idsOf(*wiki.search(context, query, 3, space)), ids) << query;
  }
}

// The larger a wiki is, the more people rely on this.
TEST_F(WikiTest, ALargeWikiFindsTitlesFirstAndThenOnlyWhatHasAllWords) {
  std::vector<Document> documents;
  for (int id = 1; id <= 6000; ++id) {
    auto text = fmt::format("Project Status Owner {} {} {}", id > 4500 ? "2026" : "2024",
                            id % 40 == 7 ? "budget" : "hiring", id % 2 == 0 ? "notes" : "");
    if (id % 500 == 8 || id % 500 == 9) text += " zebra";
    documents.push_back({.id = id, .title = fmt::format("Project P{}", id), .body = text, .updatedAt = "2026-03-01"});
  }
  documents[76].title = "Project status";
  documents[100].body += " traveltime";
  documents[200].title = "Time of travel";
  documents[300].title = "Email lists";
  documents[301].body += " Send an e-mail to the lists.";
  documents[302].body += " the to-do list";
  documents[76].updatedAt = "2020-01-01";
  sync(documents);
  for (const char* query : {"project status", "Project Status*", "status project", "project stat*"}) {
    EXPECT_EQ(idsOf(*wiki.search(context, query, 5)).front(), 77) << query;
  }
  const std::pair<const char*, std::vector<const char*>> queries[] = {
      {"budget 2026", {"budget", "2026"}},
      {"zebra project notes", {"zebra", "notes"}},
      {"where is the budget of 2024", {"budget", "2024"}},
      {"project status owner notes 2026", {"notes", "2026"}},
  };
  for (const auto& [query, words] : queries) {
    auto hits = *wiki.search(context, query, 10);
    EXPECT_EQ(hits.size(), 10u) << query;
    for (const auto& hit : hits) {
      const auto& text = documents[std::size_t(hit.id) - 1].body;
      for (auto word : words) EXPECT_NE(text.find(word), text.npos) << query << ": " << text;
    }
  }
  // "ownership" is in no text, "owner" in all of them, and "kostet" nowhere.
  EXPECT_EQ(idsOf(*wiki.search(context, "kostet ownership P78", 5)).front(), 78);

  EXPECT_EQ(idsOf(*wiki.search(context, "travel-time", 5)), (Ids{101, 201}));
  EXPECT_EQ(idsOf(*wiki.search(context, "e-mail lists", 5)), (Ids{301, 302}));
  EXPECT_EQ(idsOf(*wiki.search(context, "Where is the to-do list?", 5)).front(), 303);

  // A small workspace on the same computer is searched as if it were alone.
  Account other{.service = service, .tenantID = 4, .userID = 7};
  sync(other, {page(1, "Lunch", "No project has soup, whatever its status."), page(2, "Project", "Project notes.")});
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.tenantID = 4; }));
  EXPECT_EQ(idsOf(*wiki.search(context, "project", 5)), (Ids{2, 1}));
  EXPECT_EQ(idsOf(*wiki.search(context, "project soup", 5)), (Ids{1, 2}));
}

// At once, that would hold up all who write for most of a minute where the wiki is large.
TEST_F(WikiTest, ADamagedIndexGetsItsDocumentsBackBitByBit) {
  std::vector<Document> documents;
  for (int id = 1; id <= 600; ++id) documents.push_back(page(id, fmt::format("Log{}", id)));
  sync(documents);
  auto& database = bridge->database();
  ASSERT_TRUE(database.run({"UPDATE documents_fts_data SET block = x'ffffffffffffffff'"}));
  EXPECT_EQ(idsOf(*wiki.search(context, "log7", 0)), (Ids{}));
  EXPECT_EQ(isSearchPrepared(database, context), false);

  documents.erase(documents.begin() + 4);
  documents.front().title = "Journal";
  documents.push_back(page(601, "Log601"));
  sync(documents);
  EXPECT_EQ(isSearchPrepared(database, context), false);
  EXPECT_TRUE(prepareSearch(database, context));
  const std::pair<const char*, Ids> cases[] = {
      {"log7", {7}}, {"log1", {}}, {"journal", {1}}, {"log5", {}}, {"log601", {601}}};
  for (const auto& [word, ids] : cases)
    EXPECT_EQ(idsOf(*wiki.search(context, word + std::string("."), 0)), ids) << word;
  sync({});
  EXPECT_EQ(isSearchPrepared(database, context), true);
  EXPECT_TRUE(database.run({"INSERT INTO documents_fts (documents_fts, rank) VALUES ('integrity-check', 1)"}));
}

TEST_F(WikiTest, AnEarlierReleasesTextsGetWhomTheyMention) {
  std::vector<Document> documents;
  for (int id = 1; id <= 500; ++id) {
    auto body = R"({"type":"doc","content":[{"type":"mention","attrs":{"id":"7","label":"Mara"}}]})";
    documents.push_back(page(id, "Plan", id % 2 == 0 ? body : "Text"));
  }
  sync(documents);
  EXPECT_EQ(wiki.search(context, "mara", 500)->size(), 250u);
  auto& database = bridge->database();
  ASSERT_TRUE(database.run({"UPDATE documents SET body_text = '' WHERE id % 2 = 0"}));
  const auto step = schema().copySteps[1];
  for (const auto& statement : step) ASSERT_TRUE(database.run({statement}));
  EXPECT_EQ(isSearchPrepared(database, context), false);
  EXPECT_TRUE(prepareSearch(database, context));
  EXPECT_EQ(isSearchPrepared(database, context), true);
  EXPECT_EQ(wiki.search(context, "mara", 500)->size(), 250u);
}

}  // namespace
}  // namespace pelora::wiki

/*
 * Searches small wikis for unfinished words, whole questions and near misses, and checks which
 * pages come back. Each test gathers its documents, syncs them in one go and then only queries, so
 * the cases don't affect each other. The first asks that a page be among the hits, the second
 * mainly that it be the first of them, and the third that the hits be exactly the expected set.
 */
#include <re2/re2.h>

#include <map>

#include "fakes/cloud_documents.h"
#include "sample_documents.h"

namespace pelora::wiki {
namespace {

// Where a page was on the list a letter ago, people take its absence for an answer. Agents leave words unfinished too.
TEST_F(WikiTest, EveryWordOfATitleFindsItWhileItIsTyped) {
  auto sample = fakes::readSampleWiki(SAMPLE_WIKI).value();
  sample.documents.push_back({.id = 9999,
                              .title = "Additional automatic engineer, bilingual flamingo, relative productivity, "
                                       "characterization of atmospheric possibilities"});
  std::vector<Document> documents;
  std::map<std::string, std::vector<std::int64_t>> typed;  // and whose titles have it
  for (auto& made : sample.documents) {
    // This is a view into made.title, and each match moves its start forward, so the title must
    // stay unchanged until the loop ends.
    re2::StringPiece rest(made.title);
    std::string word;
    while (!made.isArchived && RE2::FindAndConsume(&rest, R"(([\pL\pN]{3,}))", &word)) {
      // For "automatic" this gives seven beginnings, from "aut" to the whole word. Archived pages
      // are synced below but add none.
      for (std::size_t size = 3; size <= word.size(); ++size)
        typed[text::lower(word.substr(0, size))].push_back(made.id);
    }
    documents.push_back({.id = made.id, .title = made.title, .body = made.body, .archived = made.isArchived});
  }
  sync(documents);
  // Without this, a sample that yielded hardly any words would let the loop below pass unnoticed.
  ASSERT_GT(typed.size(), 300u);
  for (const auto& [beginning, wanted] : typed) {
    for (const auto& query : {beginning + '*', beginning}) {
      auto found = idsOf(*wiki.search(context, query, 50));
      for (auto id : wanted)
        EXPECT_TRUE(std::find(found.begin(), found.end(), id) != found.end()) << query << " " << id;
    }
  }
}

TEST_F(WikiTest, QuestionsFindThePageThatAnswersThem) {
  auto sample = fakes::readSampleWiki(SAMPLE_WIKI).value();
  std::vector<Document> documents;
  for (auto& made : sample.documents) documents.push_back({.id = made.id, .title = made.title, .body = made.body});
  documents.push_back(page(9998, "Website für Weber Optik", "Wir nehmen 87 Euro."));
  documents.push_back(page(9999, "Einkauf bei Brandt", "Eine Anfrage von Weber Optik."));
  documents.push_back(page(9997, "Urlaubsantrag", "Im Portal."));
  documents.push_back(page(9996, "Rechnung stellen", "Im Portal."));
  documents.push_back(page(9995, "MIT", "Who may use our license."));
  // Nine bodies have "die Rechnung", and also "mit" and "license", so a page whose title fits must
  // outrank pages that merely contain the words.
  for (int i = 0; i < 9; ++i)
    documents.push_back(page(9980 + i, "Runde", "Die Rechnung kam mit der Post, die license auch."));
  sync(documents);
  const std::pair<const char*, const char*> questions[] = {
      {"die Rechnung", "Rechnung stellen"},
      {"MIT license", "MIT"},
      {"Was kostet eine Stunde bei Weber Optik?", "Website für Weber Optik"},
      {"Gibt es für eine Reise einen Antrag?", "Urlaubsantrag"},
      {"Wo sind Portale?", "Urlaubsantrag"},
      {"who is on call", "On-call handbook"},
      {"who is on call this week?", "On-call handbook"},
  };
  for (const auto& [question, title] : questions) {
    EXPECT_EQ(wiki.search(context, question, 10)->front().title, title) << question;
  }
  // Another page has both words by chance.
  auto hits = *wiki.search(context, "how does the glossary work?", 3);
  EXPECT_TRUE(std::any_of(hits.begin(), hits.end(), [](const auto& hit) { return hit.title == "Glossary"; }));
}

TEST_F(WikiTest, AWordThatIsThereHidesNoLongerOne) {
  sync({page(1, "Deployment guide"), page(2, "Minutes", "We deploy on Friday."), page(3, "Keyboard", "A key each."),
        page(4, "Budget", "Planning it took a day."), page(5, "Plan")});
  // "deploy" is a whole word on page 2 and must still find "Deployment" on page 1. "plann" goes
  // beyond "Plan" and finds it anyway, and page 5 is a hit for "took plann" without having "took".
  const std::pair<const char*, std::set<std::int64_t>> cases[] = {
      {"deploy", {1, 2}}, {"deploy*", {1, 2}}, {"key*", {3}},       {"keyb*", {3}},
      {"plann*", {4, 5}}, {"planni*", {4, 5}}, {"took plann", {4, 5}}, {"plain*", {4, 5}},
  };
  for (const auto& [query, ids] : cases) {
    auto found = idsOf(*wiki.search(context, query, 0));
    EXPECT_EQ(std::set(found.begin(), found.end()), ids) << query;
  }
}

}  // namespace
}  // namespace pelora::wiki

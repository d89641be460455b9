#include "remote/host/schema.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/search_tokens.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "runtime/store.h"
#include "wiki/schema.h"

namespace pelora {
namespace {

std::string digestOf(const Database::Step& step) {
  std::string all;
  for (const auto& statement : step) all += statement;
  std::erase_if(all, [](char letter) { return letter == ' ' || letter == '\n'; });
  return toHex(sha256(all)).substr(0, 16);
}

const std::vector<Database::Schema> schemas = {wiki::schema(), runtime::schema(), remote::schema()};

// Files that have a step never get what is changed in it, while those of all tests are fresh and do.
TEST(Schema, StepsStayAsPeopleHaveThem) {
  std::string steps;
  for (const auto& schema : schemas) {
    for (const auto& step : schema.steps) steps += fmt::format("{}: {}\n", schema.room, digestOf(step));
    for (const auto& step : schema.copySteps) steps += fmt::format("{} copies: {}\n", schema.room, digestOf(step));
  }
  EXPECT_EQ(steps,
            "wiki: 1f5552ff0822e2e9\n"
            "wiki copies: e7819ab552b97152\n"
            "wiki copies: 43f3821c6d5a1ef9\n"
            "wiki copies: 346594b0dcac8651\n"
            "wiki copies: e48f7fcad578a434\n"
            "runtime: 79c2d10036f7c561\n"
            "remote: 214b54f458896bb3\n"
            "remote: f3bc2c19a2a35707\n")
      << "A step that people have stays as it is: what it lacks is a new one, which is added here.";
}

// Programs of two releases may fill one index.
TEST(Schema, WordsOfTheSearchAreMadeByTheRulesOfTheirName) {
  fakes::Folder folder;
  auto database = fakes::need(Database::open(folder.path() / "cache.db"));
  const std::string make =
      fmt::format("CREATE VIRTUAL TABLE pages USING fts5 (text, tokenize='{} {} unicode61 remove_diacritics 0')",
                  searchRules.stems, searchRules.tokens);
  for (const auto& statement : {make, std::string("CREATE VIRTUAL TABLE words USING fts5vocab (pages, row)"),
                                std::string("INSERT INTO pages VALUES ('Zoë’s Straßen, ŁÓDŹ İstanbul отчёт ｗｉｄｅ "
                                            "会議室 ｶﾞ שָׁלוֹם أحمد co­op v2.4')")}) {
    fakes::need(database->run({statement}));
  }
  std::vector<std::string> words;
  fakes::need(database->read(Context(), {"SELECT term FROM words"}, into(words, textOf(0))));
  EXPECT_EQ(searchRules.tokens + (": " + text::join(words, " ")),
            "anyscript_2: 4 coop istanbul lodz s strassen v2 wide zoe отчет שלום احمد \u3099 カ 会 室 議")
      << "Other rules need another name, and a step that makes the search's tables anew.";
}

TEST(Schema, TakesOverWhatWaitsInADamagedFile) {
  for (bool isOfEarlierRelease : {false, true}) {
    fakes::Folder folder;
    const auto file = folder.path() / "cache.db";
    auto database = fakes::need(Database::open(file));
    auto first = schemas;
    if (isOfEarlierRelease)
      for (auto& schema : first) schema.steps.resize(1);
    fakes::need(database->prepare(first));
    std::vector<std::string> steps;
    const Query numbers = {"SELECT name FROM sqlite_schema WHERE ? AND name LIKE '%_step_%'", {isOfEarlierRelease}};
    fakes::need(database->read(Context(), numbers, into(steps, textOf(0))));
    for (const auto& step : steps) fakes::need(database->run({"DROP TABLE " + step}));
    fakes::need(database->run({R"(INSERT INTO pending_messages (conversation_id, role, content, created_at)
                                  VALUES ('1', 'user', 'waits', ''))"}));
    std::int64_t page = 0;
    const Query documents = {"SELECT rootpage FROM sqlite_schema WHERE name = 'documents'"};
    fakes::need(database->read(Context(), documents, into(page, numberOf(0))));
    database.reset();
    std::fstream(file).seekp((page - 1) * 4096).write(std::string(4096, 'x').data(), 4096);

    database = fakes::need(Database::open(file));
    fakes::need(database->prepare(schemas));
    fakes::need(database->read(Context(), {"SELECT body FROM documents"}, {}));  // meets the damage if nothing has yet
    std::string message;
    fakes::need(database->read(Context(), {"SELECT content FROM pending_messages"}, into(message, textOf(0))));
    EXPECT_EQ(message, "waits");
    EXPECT_TRUE(fs::exists(file.string() + ".damaged-1"));
  }
}

}  // namespace
}  // namespace pelora

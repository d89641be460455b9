// How long it takes to store a large wiki and to search it, each beside the same done through SQLite's
// own interface. With a number as its argument: that many documents instead of 100,000.

#include <sys/resource.h>

#include "fakes/bridge.h"
#include "large_wiki.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

namespace pelora::bench {
namespace {

// The same rows in one transaction.
double storeAllPlainly(int count) {
  fakes::Folder folder;
  auto file = folder.path() / "cache.db";
  // The database is closed again at the end of this statement. What remains is a file with the
  // same schema, so that both ways keep the same tables and indexes up to date.
  need(need(Database::open(file))->prepare({wiki::schema()}));
  PlainSQLite database(file);
  // Adds up what is handed to it. Making a document and extracting its text stay outside, as they
  // are not SQLite's work.
  Stopwatch watch;
  watch([&] { database.run("BEGIN"); });
  auto* insert = database.prepare(R"(INSERT INTO documents (service, tenant_id, user_id, id, change, space_id, archived,
      created_by, created_at, updated_at, title, summary, body_text, body)
      VALUES ('https://pelora.tovrin.com/api', 3, 7, ?, 1, ?, 0, ?, ?, ?, ?, '', ?, ?))");
  for (int number = 1; number <= count; ++number) {
    auto document = documentOf(number);
    auto text = markup::editorText(document.body);
    watch([&] {
      sqlite3_bind_int64(insert, 1, document.id);
      sqlite3_bind_int64(insert, 2, *document.spaceID);
      sqlite3_bind_int64(insert, 3, *document.createdBy);
      int place = 4;
      // Places 4 to 8, in the order of the columns: created_at, updated_at, title, body_text,
      // body.
      for (auto* value : {&document.createdAt, &document.updatedAt, &document.title, &text, &document.body}) {
        // SQLITE_STATIC makes SQLite use the strings without copying them. They have to live until
        // the step is done, which they do as locals of this pass.
        sqlite3_bind_text(insert, place++, value->data(), int(value->size()), SQLITE_STATIC);
      }
      database.step(insert);
      // A statement has to be reset before new values can be bound to it.
      sqlite3_reset(insert);
    });
  }
  sqlite3_finalize(insert);
  watch([&] { database.run("COMMIT"); });
  return watch.seconds();
}

// What a search field asks while something is typed into it.
std::vector<std::string> typed(std::string_view text) {
  std::vector<std::string> queries;
  // "den" becomes "d*", "de*" and "den*". It counts bytes, so the text should be ASCII.
  for (std::size_t size = 1; size <= text.size(); ++size) queries.push_back(std::string(text.substr(0, size)) + '*');
  return queries;
}

// Each search beside what ranking all hits takes.
void searchAll(fakes::TestBridge& bridge, int documents) {
  // Reads the file that the bridge has filled, so the documents must be stored before.
  PlainSearch plain(bridge.folder() / "data" / "cache.db");
  wiki::Wiki wiki(*bridge, {});
  auto measure = [&](std::string_view what, const std::vector<std::string>& queries, bool isPhrase = false) {
    auto rankAll = slowestOf(queries, [&](const std::string& query) { plain.rank(query); });
    auto search = [&](int space) {
      return slowestOf(queries, [&](const std::string& query) { need(wiki.search(Context(), query, 50, space)); });
    };
    // Space 0 and space 1 are both searched, and the slower of the two counts.
    auto reached = std::max(search(0), search(1));
    report(fmt::format("slowest search for {}", what), fmt::format("{:.2f} ms", rankAll),
           fmt::format("{:.2f} ms", reached), isPhrase ? "less than that" : "at most 16 ms",
           reached <= (isPhrase ? rankAll : 16));
  };

  for (std::size_t words : {1, 2, 4, 12}) {
    std::vector<std::string> queries;
    // Divides first: 100,000 documents give the starts 5,000, 10,000 and so on up to 100,000. With
    // fewer than 20 documents, every start is 0.
    for (int i = 1; i <= 20; ++i) queries.push_back(wordsFrom(documents / 20 * i, words));
    measure(fmt::format("{} word{}", words, words > 1 ? "s" : ""), queries);
  }
  std::vector<std::string> mistyped;
  for (int i = 1; i <= 20; ++i) {
    auto& words = mistyped.emplace_back(wordsFrom(documents / 20 * i, 2));
    // Exchanges the second and third letters, as in "gfoi" for "gofi". A first word of one or two
    // letters stays as it is, since the exchange would move the space.
    if (words.find(' ') > 2) std::swap(words[1], words[2]);
  }
  measure("two words, one mistyped", mistyped);
  // The index has to look where each of its words stands.
  measure("a phrase", {"\"fifi den\"", "\"den lor\"", "\"den go fi\""}, true);
  measure("the commonest words", {"den", "go", "fi", "den go", "den go fi lor ke mi hal zo per ro"});
  // Six queries here, and 7 and 11 from the words below, make 24.
  auto letters = typed("denlor");
  for (const auto* words : {"rohalmi", "gofi denlor"}) {
    for (const auto& query : typed(words)) letters.push_back(query);
  }
  measure("a word as it is typed", letters);
}

void run(int count) {
  fakes::TestBridge bridge({wiki::schema()});
  auto stored = storeAll(*bridge, count);
  // Taken before the plain storing, because the peak of a process does not fall again and would
  // include that too.
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  auto floor = storeAllPlainly(count);
  report(fmt::format("first sync of {} documents", count), fmt::format("{:.1f} s", floor),
         fmt::format("{:.1f} s", stored), fmt::format("{:.2f} times, at most 1.5", stored / floor),
         stored <= 1.5 * floor);
  // Linux gives the peak in KiB, so 204,800 becomes 200 MiB.
  auto most = usage.ru_maxrss >> 10;
  report("memory meanwhile", "-", fmt::format("{} MiB", most), "at most 200 MiB", most <= 200);
  // The same documents go to the same bridge again. There is no limit for this, so it counts as
  // reached.
  report("a sync that finds nothing new", "-", fmt::format("{:.1f} s", storeAll(*bridge, count)), "", true);
  searchAll(bridge, count);
}

}  // namespace
}  // namespace pelora::bench

int main(int count, char** arguments) { pelora::bench::run(count > 1 ? std::atoi(arguments[1]) : 100'000); }

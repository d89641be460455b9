// How long it takes to store a large wiki and to search it, each beside the same done through SQLite's
// own interface. With a number as its argument: that many documents instead of 100,000.

#include <sqlite3.h>
#include <sys/resource.h>

#include <cstdlib>

#include "fakes/bridge.h"
#include "fakes/cloud_documents.h"
#include "markup/editor_text.h"
#include "measure.h"
#include "wiki/document_writer.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

namespace pelora::bench {
namespace {

using Seconds = std::chrono::duration<double>;

// Adds up the time of some steps among others.
class Stopwatch {
 public:
  template <class Work>
  auto operator()(Work work) {
    struct Add {
      Stopwatch& watch;
      Clock::time_point start = Clock::now();
      ~Add() { watch.total_ += Clock::now() - start; }
    } add{*this};
    return work();
  }
  double seconds() const { return Seconds(total_).count(); }

 private:
  Duration total_{};
};

template <class T>
T need(Result<T> result) {
  if (result) return detail::takeValue(std::move(result));
  fmt::print(stderr, "{}\n", result.error().text());
  std::exit(1);
}

wiki::Document documentOf(int number) {
  auto made = fakes::generatedDocument(std::size_t(number));
  return {.id = made.id,
          .title = std::move(made.title),
          .body = std::move(made.body),
          .spaceID = number % 40,
          .createdBy = number % 200,
          .createdAt = std::move(made.createdAt),
          .updatedAt = std::move(made.updatedAt)};
}

// One pass of the synchronisation.
double storeAll(Bridge& bridge, int count) {
  Stopwatch watch;
  Context context;
  auto writer =
      watch([&] { return need(wiki::DocumentWriter::begin(bridge.database(), context, accountOf(*bridge.config()))); });
  for (int number = 1; number <= count; ++number) {
    auto document = documentOf(number);
    watch([&] { need(writer.put(std::move(document))); });
  }
  watch([&] { need(writer.finish()); });
  return watch.seconds();
}

class PlainSQLite {
 public:
  explicit PlainSQLite(const fs::path& file) { sqlite3_open(file.c_str(), &database_); }
  ~PlainSQLite() { sqlite3_close(database_); }

  void run(const char* text) {
    if (sqlite3_exec(database_, text, nullptr, nullptr, nullptr) != SQLITE_OK) fail();
  }
  sqlite3_stmt* prepare(const char* text) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(database_, text, -1, &statement, nullptr) != SQLITE_OK) fail();
    return statement;
  }
  int step(sqlite3_stmt* statement) {
    int state = sqlite3_step(statement);
    if (state != SQLITE_ROW && state != SQLITE_DONE) fail();
    return state;
  }

 private:
  void fail() {
    fmt::print(stderr, "{}\n", sqlite3_errmsg(database_));
    std::exit(1);
  }

  sqlite3* database_ = nullptr;
};

// The same rows in one transaction.
double storeAllPlainly(int count) {
  fakes::Folder folder;
  auto file = folder.path() / "cache.db";
  need(need(Database::open(file))->prepare({wiki::schema()}));
  PlainSQLite database(file);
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
      for (auto* value : {&document.createdAt, &document.updatedAt, &document.title, &text, &document.body}) {
        sqlite3_bind_text(insert, place++, value->data(), int(value->size()), SQLITE_STATIC);
      }
      database.step(insert);
      sqlite3_reset(insert);
    });
  }
  sqlite3_finalize(insert);
  watch([&] { database.run("COMMIT"); });
  return watch.seconds();
}

// The time of the slowest, each at its best of three.
template <class Work>
double slowestOf(const std::vector<std::string>& queries, Work work) {
  double slowest = 0;
  for (const auto& query : queries) {
    double best = 1e9;
    for (int i = 0; i < 3; ++i) {
      Stopwatch watch;
      watch([&] { work(query); });
      best = std::min(best, watch.seconds() * 1000);
    }
    slowest = std::max(slowest, best);
  }
  return slowest;
}

// Some neighbouring words of a document's text, as its reader may remember them.
std::string wordsFrom(int document, std::size_t count) {
  auto text = markup::editorText(documentOf(document).body);
  auto words = text::split(text, " ");
  return text::join({words.begin() + 5, words.begin() + 5 + std::ptrdiff_t(count)}, " ");
}

// What a search field asks while "word" is typed into it.
std::vector<std::string> typed(std::string_view word) {
  std::vector<std::string> queries;
  for (std::size_t size = 1; size <= word.size(); ++size) queries.push_back(std::string(word.substr(0, size)) + '*');
  return queries;
}

// Each search beside what ranking all hits takes.
void searchAll(fakes::TestBridge& bridge, int documents) {
  PlainSQLite database(bridge.folder() / "data" / "cache.db");
  wiki::Wiki wiki(*bridge, {});
  auto* bare = database.prepare("SELECT rowid FROM documents_fts WHERE documents_fts MATCH ? ORDER BY rank LIMIT 50");
  auto measure = [&](std::string_view what, const std::vector<std::string>& queries) {
    auto rankAll = slowestOf(queries, [&](const std::string& query) {
      sqlite3_bind_text(bare, 1, query.data(), int(query.size()), SQLITE_STATIC);
      while (database.step(bare) == SQLITE_ROW) {
      }
      sqlite3_reset(bare);
    });
    auto search = [&](int space) {
      return slowestOf(queries, [&](const std::string& query) { need(wiki.search(Context(), query, 50, space)); });
    };
    auto reached = std::max(search(0), search(1));
    report(fmt::format("slowest search for {}", what), fmt::format("{:.2f} ms", rankAll),
           fmt::format("{:.2f} ms", reached), "at most 16 ms", reached <= 16);
  };

  for (std::size_t words : {1, 2, 4, 12}) {
    std::vector<std::string> queries;
    for (int i = 1; i <= 20; ++i) queries.push_back(wordsFrom(documents / 20 * i, words));
    measure(fmt::format("{} word{}", words, words > 1 ? "s" : ""), queries);
  }
  measure("the commonest words", {"den", "go", "fi", "den go", "den go fi lor ke mi hal zo per ro"});
  auto letters = typed("denlor");
  for (const auto& query : typed("rohalmi")) letters.push_back(query);
  measure("a word as it is typed", letters);
  sqlite3_finalize(bare);
}

void run(int count) {
  fakes::TestBridge bridge({wiki::schema()});
  auto stored = storeAll(*bridge, count);
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  auto floor = storeAllPlainly(count);
  report(fmt::format("first sync of {} documents", count), fmt::format("{:.1f} s", floor),
         fmt::format("{:.1f} s", stored), fmt::format("{:.2f} times, at most 1.5", stored / floor),
         stored <= 1.5 * floor);
  auto most = usage.ru_maxrss >> 10;
  report("memory meanwhile", "-", fmt::format("{} MiB", most), "at most 200 MiB", most <= 200);
  report("a sync that finds nothing new", "-", fmt::format("{:.1f} s", storeAll(*bridge, count)), "", true);
  searchAll(bridge, count);
}

}  // namespace
}  // namespace pelora::bench

int main(int count, char** arguments) { pelora::bench::run(count > 1 ? std::atoi(arguments[1]) : 100'000); }

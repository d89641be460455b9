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

template <class Work>
double millisecondsOfEach(const std::vector<std::string>& queries, Work work) {
  Stopwatch watch;
  for (const auto& query : queries) watch([&] { work(query); });
  return watch.seconds() * 1000 / double(queries.size());
}

// Some neighbouring words of a document's text, as its reader may remember them.
std::string wordsFrom(int document, std::size_t count) {
  auto text = markup::editorText(documentOf(document).body);
  auto words = text::split(text, " ");
  std::string query;
  for (std::size_t i = 0; i < count; ++i) query += std::string(words[i + 5]) + ' ';
  return query;
}

void searchAll(fakes::TestBridge& bridge, int documents) {
  PlainSQLite database(bridge.folder() / "data" / "cache.db");
  wiki::Wiki wiki(*bridge, {});
  auto* bare = database.prepare("SELECT rowid FROM documents_fts WHERE documents_fts MATCH ? ORDER BY rank LIMIT 10");
  for (std::size_t words = 1; words <= 4; ++words) {
    std::vector<std::string> queries;
    for (int i = 1; i <= 20; ++i) queries.push_back(wordsFrom(documents / 20 * i, words));
    auto searchPlainly = [&] {
      return millisecondsOfEach(queries, [&](const std::string& query) {
        sqlite3_bind_text(bare, 1, query.data(), int(query.size()), SQLITE_STATIC);
        while (database.step(bare) == SQLITE_ROW) {
        }
        sqlite3_reset(bare);
      });
    };
    auto search = [&] {
      return millisecondsOfEach(queries, [&](const std::string& query) { need(wiki.search(Context(), query, 10)); });
    };
    auto times = alternate(searchPlainly, search, 7);
    report(fmt::format("search for {} word{}", words, words > 1 ? "s" : ""), fmt::format("{:.2f} ms", times.floor),
           fmt::format("{:.2f} ms", times.reached), fmt::format("{:.2f} times, at most 1.3", times.ratio),
           times.ratio <= 1.3);
  }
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

// How long it takes to store a large wiki and to search it, each beside the same done through SQLite's
// own interface. With a number as its argument: that many documents instead of 100,000.

#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>

#include "base/times.h"
#include "fakes/bridge.h"
#include "sample_wiki.h"
#include "wiki/document_search.h"
#include "wiki/document_writer.h"
#include "wiki/schema.h"

namespace pelora::bench {
namespace {

using Seconds = std::chrono::duration<double>;

// Adds up the time of some steps among others.
class Stopwatch {
 public:
  // The clock stops in Add's destructor, which runs after the return value has been built. So the
  // work may return a value or nothing, and a step that throws is still counted.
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

// Unwraps a result or ends the whole program with status 1. std::exit does not unwind the stack,
// so the callers' local objects are not destroyed then.
template <class T>
T need(Result<T> result) {
  if (result) return detail::takeValue(std::move(result));
  fmt::print(stderr, "{}\n", result.error().text());
  std::exit(1);
}

// For times, a lower ratio is better: floor 2 and reached 3 give 1.50. The flush shows the line at
// once even in a pipe.
void report(std::string_view what, double floor, double reached, std::string_view unit) {
  fmt::print("{:<44} floor {:>8.2f} {}   reached {:>8.2f} {}   ratio {:.2f}\n", what, floor, unit, reached, unit,
             reached / floor);
  std::fflush(stdout);
}

wiki::Document documentOf(const SampleWiki& sample, int number) {
  auto time = toText(WallTime(std::chrono::hours(490'000 + number % 9000)));
  return {.id = number,
          .title = sample.title(number),
          .body = SampleWiki::bodyOf(sample.text(number)),
          .spaceID = number % 40,
          .createdBy = number % 200,
          .createdAt = time,
          .updatedAt = time};
}

// One pass of the synchronisation.
double storeAll(Bridge& bridge, const SampleWiki& sample, int count) {
  // Documents are made outside the watch, so only begin, put and finish count. A document depends
  // on nothing but its number, so a second call with the same count offers the writer identical
  // documents.
  Stopwatch watch;
  Context context;
  auto writer = watch(
      [&] { return need(wiki::DocumentWriter::begin(bridge.database(), context, wiki::accountOf(*bridge.config()))); });
  for (int number = 1; number <= count; ++number) {
    auto document = documentOf(sample, number);
    watch([&] { need(writer.put(std::move(document))); });
  }
  watch([&] { need(writer.finish()); });
  return watch.seconds();
}

// Owns one connection. Statements from prepare belong to the caller, who must finalize them before
// this object goes: sqlite3_close refuses to close while one is left.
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
double storeAllPlainly(const SampleWiki& sample, int count) {
  fakes::Folder folder;
  auto file = folder.path() / "cache.db";
  // The same schema as in the bridge's database, so both sides pay for the tables and indexes it
  // defines.
  need(need(Database::open(file))->prepare({wiki::schema()}));
  PlainSQLite database(file);
  Stopwatch watch;
  // Without one transaction around the loop, each INSERT would commit by itself and the floor
  // would mostly measure commits.
  watch([&] { database.run("BEGIN"); });
  // Parameters 1 to 3 are the numbers id, space_id and created_by; 4 to 8 are the texts, in the
  // order of the loop below.
  auto* insert = database.prepare(R"(INSERT INTO documents (tenant_id, user_id, id, space_id, archived, created_by,
      created_at, updated_at, title, summary, body_text, body) VALUES (3, 7, ?, ?, 0, ?, ?, ?, ?, '', ?, ?))");
  for (int number = 1; number <= count; ++number) {
    auto document = documentOf(sample, number);
    auto text = sample.text(number);
    watch([&] {
      sqlite3_bind_int64(insert, 1, number);
      sqlite3_bind_int64(insert, 2, *document.spaceID);
      sqlite3_bind_int64(insert, 3, *document.createdBy);
      int place = 4;
      // SQLITE_STATIC lets SQLite read these strings in place, so document and text must live
      // until the step is done.
      for (auto* value : {&document.createdAt, &document.updatedAt, &document.title, &text, &document.body}) {
        sqlite3_bind_text(insert, place++, value->data(), int(value->size()), SQLITE_STATIC);
      }
      database.step(insert);
      // A statement that has been stepped takes new bindings only after a reset.
      sqlite3_reset(insert);
    });
  }
  sqlite3_finalize(insert);
  watch([&] { database.run("COMMIT"); });
  return watch.seconds();
}

// The shortest of some runs, in milliseconds.
template <class Work>
double bestTime(Work work) {
  // Other work on the machine adds time, so the minimum comes closest to the true cost. It also
  // leaves out early runs that still fill caches.
  double best = 1e9;
  for (int i = 0; i < 15; ++i) {
    Stopwatch watch;
    watch(work);
    best = std::min(best, watch.seconds() * 1000);
  }
  return best;
}

void searchAll(fakes::TestBridge& bridge, const SampleWiki& sample) {
  PlainSQLite database(bridge.folder() / "data" / "cache.db");
  auto* bare = database.prepare("SELECT rowid FROM documents_fts WHERE documents_fts MATCH ? ORDER BY rank LIMIT 10");
  // The numbers are places in the sample's list, where entry n is drawn with weight 1 / (n + 3):
  // entry 200 comes about 148 times as often as entry 30,000.
  const std::pair<const char*, std::vector<int>> queries[] = {
      {"one rare word", {30'000}},      {"one word", {3000}}, {"one common word", {200}}, {"two words", {300, 900}},
      {"three words", {150, 400, 700}},
  };
  double floor = 0, reached = 0;
  for (const auto& [what, ranks] : queries) {
    std::string query;
    for (int rank : ranks) query += sample.word(std::size_t(rank)) + " ";
    auto plain = bestTime([&] {
      sqlite3_bind_text(bare, 1, query.data(), int(query.size()), SQLITE_STATIC);
      while (database.step(bare) == SQLITE_ROW) {
      }
      sqlite3_reset(bare);
    });
    auto ours = bestTime([&] { need(wiki::searchLocalHybrid(*bridge, Context(), query, 10)); });
    report(fmt::format("search, {}", what), plain, ours, "ms");
    floor += plain;
    reached += ours;
  }
  sqlite3_finalize(bare);
  report("search, all of these", floor, reached, "ms");
}

int run(int count) {
  SampleWiki sample;
  fakes::TestBridge bridge({wiki::schema()});
  auto stored = storeAll(*bridge, sample, count);
  // ru_maxrss is a peak over the life of the process, so it is read before the plain store can
  // raise it. Linux gives it in KiB; the shift by 10 turns 204,800 into 200 MiB.
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  report(fmt::format("first sync of {} documents", count), storeAllPlainly(sample, count), stored, "s ");
  fmt::print("{:<44} {} MiB at most\n", "memory of the whole process meanwhile", usage.ru_maxrss >> 10);
  fmt::print("{:<44} {:.2f} s\n", "a sync that finds nothing new", storeAll(*bridge, sample, count));
  searchAll(bridge, sample);
  return 0;
}

}  // namespace
}  // namespace pelora::bench

int main(int count, char** arguments) { return pelora::bench::run(count > 1 ? std::atoi(arguments[1]) : 100'000); }

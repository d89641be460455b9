/*
 * Fills a bridge's database with generated documents and times that, or the queries on it.
 * storeAll() writes the documents, wordsFrom() takes queries from the same generator, so that they
 * match what was stored, and slowestOf() times a way of answering them. PlainSearch gives the
 * floor for such queries, through a connection of its own to the file. A failure that need() or
 * PlainSQLite meets ends the process.
 */
#pragma once

#include <sqlite3.h>

#include <cstdlib>

#include "bridge/search_tokens.h"
#include "fakes/cloud_documents.h"
#include "markup/editor_text.h"
#include "measure.h"
#include "wiki/document_writer.h"

// A wiki of any size, and SQLite without anything around it.
namespace pelora::bench {

using Seconds = std::chrono::duration<double>;

// Adds up the time of some steps among others.
class Stopwatch {
 public:
  template <class Work>
  auto operator()(Work work) {
    // The destructor adds the time, because it runs after the work whether that returns a value,
    // returns nothing or throws.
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

// The number decides all of the document, so a later call gives the same one again. Document 245
// lands in space 5 and is created by user 45.
inline wiki::Document documentOf(int number) {
  auto made = fakes::generatedDocument(std::size_t(number));
  return {.id = made.id,
          .title = std::move(made.title),
          .body = std::move(made.body),
          .spaceID = number % 40,
          .createdBy = number % 200,
          .createdAt = std::move(made.createdAt),
          .updatedAt = std::move(made.updatedAt)};
}

// Stores them as one pass of the synchronisation does; in seconds.
inline double storeAll(Bridge& bridge, int count) {
  Stopwatch watch;
  Context context;
  auto writer =
      watch([&] { return need(wiki::DocumentWriter::begin(bridge.database(), context, accountOf(*bridge.config()))); });
  for (int number = 1; number <= count; ++number) {
    // Made outside the watch, so that only the writing counts.
    auto document = documentOf(number);
    watch([&] { need(writer.put(std::move(document))); });
  }
  watch([&] { need(writer.finish()); });
  return watch.seconds();
}

// Some neighbouring words of a document's text, as its reader may remember them.
inline std::string wordsFrom(int document, std::size_t count) {
  auto text = markup::editorText(documentOf(document).body);
  auto words = text::split(text, " ");
  // Leaves out the first five words and does not check the length: a count of 12 takes the words 6
  // to 17, so the text needs at least 17.
  return text::join({words.begin() + 5, words.begin() + 5 + std::ptrdiff_t(count)}, " ");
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

class PlainSQLite {
 public:
  explicit PlainSQLite(const fs::path& file) {
    sqlite3_open(file.c_str(), &database_);
    need(addSearchTokens(database_));
  }
  ~PlainSQLite() { sqlite3_close(database_); }

  void run(const char* text) {
    if (sqlite3_exec(database_, text, nullptr, nullptr, nullptr) != SQLITE_OK) fail();
  }
  sqlite3_stmt* prepare(const char* text) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(database_, text, -1, &statement, nullptr) != SQLITE_OK) fail();
    return statement;
  }
  // Gives back only SQLITE_ROW or SQLITE_DONE, as everything else ends the process; callers can
  // loop on SQLITE_ROW alone.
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

// Ranks all that a full-text query finds.
class PlainSearch {
 public:
  explicit PlainSearch(const fs::path& file) : database_(file) {}
  // Runs before database_ is destroyed, which matters because sqlite3_close() refuses to close a
  // connection that still has statements.
  ~PlainSearch() { sqlite3_finalize(statement_); }

  void rank(const std::string& query) {
    // SQLITE_STATIC makes SQLite keep the pointer instead of a copy. The binding outlives the
    // reset, but each call binds its own text before it steps.
    sqlite3_bind_text(statement_, 1, query.data(), int(query.size()), SQLITE_STATIC);
    while (database_.step(statement_) == SQLITE_ROW) {
    }
    sqlite3_reset(statement_);
  }

 private:
  // Has to stay above statement_, whose initialiser already uses the open database.
  PlainSQLite database_;
  sqlite3_stmt* const statement_ =
      database_.prepare("SELECT rowid FROM documents_fts WHERE documents_fts MATCH ? ORDER BY rank LIMIT 50");
};

}  // namespace pelora::bench

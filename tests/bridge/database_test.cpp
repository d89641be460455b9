/*
 * Puts Database through what can happen to its SQLite file: several processes at once, a kill, a
 * full disk, damage, a moved folder, and programs older or newer than the file. The fixture's
 * open() opens the file and brings it up to the notes schema; two Databases on one file stand for
 * two programs. Work that is to be killed or run under a file size limit goes into a forked child,
 * whose exit status can bring back the result. Closing matters: the log is then written back, so
 * tests that look into the file or overwrite a page close their Databases first.
 */
#include "bridge/database.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>

#include "base/text.h"
#include "bridge/database_file.h"
#include "fakes/folder.h"
#include "fakes/need.h"

namespace pelora {
namespace {

// The second step can't be carried out twice.
const Database::Schema notes = {.room = "notes",
                                .steps = {{"CREATE TABLE notes (id INTEGER PRIMARY KEY, text)"},
                                          {"ALTER TABLE notes ADD COLUMN author TEXT NOT NULL DEFAULT 'nobody'"}}};

// Endless, unless somebody stops it.
const Query endless = {"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n"};

class DatabaseTest : public testing::Test {
 protected:
  std::unique_ptr<Database> open() {
    auto database = Database::open(file);
    EXPECT_TRUE(database) << database.error().text();
    auto prepared = (*database)->prepare({notes});
    EXPECT_TRUE(prepared) << prepared.error().text();
    return std::move(*database);
  }

  static std::int64_t count(const Database& database) {
    // Starts at -1 so that a failed read can't pass for an empty table. Returning false ends the
    // read after its one row.
    std::int64_t count = -1;
    auto counted = database.read(context, {"SELECT count(*) FROM notes"}, [&](const Row& row) {
      count = row.number(0);
      return false;
    });
    EXPECT_TRUE(counted) << counted.error().text();
    return count;
  }

  static inline const Context context;
  fakes::Folder folder;
  // The folder "data" is left for Database::open to make, so that its mode can be checked, too.
  const fs::path file = folder.path() / "data" / "cache.db";
  // Has no SQLite header, and is long enough to overwrite a whole page of 4096 bytes.
  const std::string damaged = std::string(10'000, 'x');
};

TEST_F(DatabaseTest, KeepsItsFilesPrivate) {
  auto database = open();
  ASSERT_TRUE(database->run({"INSERT INTO notes (text) VALUES ('a')"}));
  auto modeOf = [](const fs::path& path) {
    struct stat status {};
    EXPECT_EQ(::stat(path.c_str(), &status), 0) << path;
    return status.st_mode & 0777;
  };
  EXPECT_EQ(modeOf(file.parent_path()), 0700u);
  EXPECT_EQ(modeOf(file), 0600u);
  // The log holds the same rows until it is written back, so it must be as private as the file.
  EXPECT_EQ(modeOf(file.string() + "-wal"), 0600u);
}

TEST_F(DatabaseTest, ReturnsValuesAsTheyWereStored) {
  auto database = open();
  // The length is given because the text would otherwise end at its zero byte, after one character
  // instead of 25.
  const std::string odd("a\0'; DROP TABLE notes; --", 25);
  const std::optional<std::string> none;
  ASSERT_TRUE(database->run({"INSERT INTO notes (text) VALUES (?), (?), (?), (?), (?), (?)",
                             {odd, "", SQLBytes{odd}, none, std::int64_t(-1) << 62, 0.5}}));
  std::vector<std::string> types, texts;
  // The types are asked for separately because an empty text and a null both come back as an empty
  // string.
  ASSERT_TRUE(database->read(context, {"SELECT typeof(text) FROM notes ORDER BY id"}, into(types, textOf(0))));
  ASSERT_TRUE(database->read(context, {"SELECT text FROM notes ORDER BY id"}, into(texts, textOf(0))));
  EXPECT_EQ(types, (std::vector<std::string>{"text", "text", "blob", "null", "integer", "real"}));
  EXPECT_EQ(texts, (std::vector<std::string>{odd, "", odd, "", "-4611686018427387904", "0.5"}));
}

TEST_F(DatabaseTest, AStatementKeepsWhatIsOnlyMadeForIt) {
  auto database = open();
  // 100 characters are more than a std::string usually keeps within itself, so a view of a
  // destroyed one would point to freed memory.
  const std::string text(100, 'a'), bytes(100, 'b');
  const Time time = Time::at(0, 500'000'000);
  // The statement, both strings and the time's text are temporaries that end with this line, while
  // the query runs later: it has to own them.
  const Query query = {fmt::format("INSERT INTO notes (text) VALUES (?), (?), (?){}", std::string(100, ' ')),
                       {std::string(text), SQLBytes{std::string(bytes)}, time}};
  ASSERT_TRUE(database->run(query));
  std::vector<std::string> texts;
  ASSERT_TRUE(database->read(context, {"SELECT text FROM notes ORDER BY id"}, into(texts, textOf(0))));
  EXPECT_EQ(texts, (std::vector<std::string>{text, bytes, "1970-01-01T00:00:00.5Z"}));
}

TEST_F(DatabaseTest, TellsWhatIsWrongWithAStatement) {
  auto database = open();
  ASSERT_TRUE(database->run({"INSERT INTO notes (id) VALUES (1)"}));
  // A column that the file doesn't have is taken as a sign that program and file are of different
  // releases, hence the advice to restart instead of SQLite's bare message.
  const std::tuple<Query, const char*, const ErrorKind&> cases[] = {
      {{"INSERT INTO notes (id) VALUES (1)"}, "UNIQUE constraint failed: notes.id", errors::exists},
      {{"INSERT INTO notes (id) VALUES (?)"}, "0 values for a statement with 1", errors::other},
      {{"DELETE FROM notes; DELETE FROM notes"}, "not one statement", errors::other},
      {{"SELECT missing"},
       "Pelora has been updated: restart it, and your agents, too (no such column: missing)",
       errors::unfitting},
  };
  for (const auto& [query, text, kind] : cases) {
    auto result = database->run(query);
    ASSERT_FALSE(result) << query.text.view();
    EXPECT_EQ(result.error().text(), text);
    EXPECT_TRUE(result.error().is(kind)) << query.text.view();
  }
  EXPECT_FALSE(database->read(context, {"DELETE FROM notes"}, {}));
  // The row outlives both deletions: neither the first half of the refused pair nor the statement
  // given to read() has run.
  EXPECT_EQ(count(*database), 1);
}

TEST_F(DatabaseTest, ATransactionHoldsTogetherOrNotAtAll) {
  auto database = open();
  auto failed = database->transact([&](auto& transaction) -> Result<> {
    TRY(transaction.run({"INSERT INTO notes (text) VALUES ('a')"}));
    EXPECT_EQ(transaction.lastRowID(), 1);
    EXPECT_EQ(count(*database), 0) << "a reader neither waits nor sees it yet";
    auto inner = database->run({"DELETE FROM notes"});
    EXPECT_FALSE(inner) << "would wait for itself";
    return fail("changed my mind");
  });
  ASSERT_FALSE(failed);
  EXPECT_EQ(failed.error().text(), "changed my mind");
  EXPECT_EQ(count(*database), 0);
  // The failed transaction must also have given up its write lock, or this one would not get
  // through.
  EXPECT_TRUE(database->run({"INSERT INTO notes (text) VALUES ('b')"}));
}

TEST_F(DatabaseTest, TheEndOfAContextStopsWhatRunsOrWaits) {
  auto database = open();
  auto read = database->read(context.within(5ms), endless, {});
  ASSERT_FALSE(read);
  EXPECT_TRUE(read.error().is(errors::timedOut));

  auto written = database->transact([&](auto&) -> Result<> {
    // Another thread is needed, as a write from this one would be refused at once instead of
    // waiting. Joining it inside the transaction keeps the lock held all the while.
    std::thread([&] {
      auto waited = database->run(context.within(5ms), {"DELETE FROM notes"});
      ASSERT_FALSE(waited);
      EXPECT_TRUE(waited.error().is(errors::timedOut));
    }).join();
    return {};
  });
  EXPECT_TRUE(written);

  Context stopped;
  auto undone = database->transact(stopped, [&](auto& transaction) -> Result<> {
    TRY(transaction.run({"INSERT INTO notes (text) VALUES ('a')"}));
    // Cancelled after the insert, so that the endless read is what notices it. The error carries
    // the reason given here, and the insert is undone.
    stopped.cancel(Error("told to stop"));
    return transaction.read(endless, {});
  });
  ASSERT_FALSE(undone);
  EXPECT_EQ(undone.error().text(), "told to stop");
  EXPECT_EQ(count(*database), 0);
}

TEST_F(DatabaseTest, TheEndOfAContextStopsASearchWithinOneOfItsLongSteps) {
  auto database = open();
  ASSERT_TRUE(database->run({"CREATE VIRTUAL TABLE pages USING fts5(text)"}));
  auto repeated = [](int times) { return text::replaceAll(std::string(std::size_t(times), 'a'), "a", "a "); };
  ASSERT_TRUE(database->transact([&](auto& transaction) -> Result<> {
    for (int i = 0; i < 1000; ++i) TRY(transaction.run({"INSERT INTO pages VALUES (?)", {repeated(20)}}));
    return {};
  }));
  auto start = Clock::now();
  // Sorting by rank means that all 1000 rows are scored against 1000 words before the first one
  // comes out, so a check between rows would be too late.
  EXPECT_FALSE(database->read(context.within(5ms), {"SELECT * FROM pages(?) ORDER BY rank", {repeated(1000)}}, {}));
  // Far above the 5ms asked for, so that a slow computer passes; it only rules out that the search
  // ran on regardless.
  EXPECT_LT(Clock::now() - start, 30s);
}

TEST_F(DatabaseTest, AnOrdinaryStartWaitsForNoWriter) {
  auto first = open();
  auto written = first->transact([&](auto& transaction) -> Result<> {
    TRY(transaction.run({"INSERT INTO notes (text) VALUES ('a')"}));
    // Opens and prepares while the first still holds the write lock. If a start on an up-to-date
    // file needed that lock, it would wait here for a transaction that is waiting for it.
    auto second = open();
    auto refused = second->run(context.within(5ms), {"DELETE FROM notes"});
    EXPECT_FALSE(refused) << "another process's writer is waited for";
    return {};
  });
  EXPECT_TRUE(written);
}

TEST_F(DatabaseTest, StepsBringEarlierFilesUpToDateAndLeaveLaterOnes) {
  // Left unprepared, so the tables below are those of a file on which no step has been recorded
  // yet.
  auto database = Database::open(file).value();
  for (auto statement : {"CREATE TABLE notes (id INTEGER PRIMARY KEY, text)",
                         "CREATE TABLE marks (note REFERENCES notes ON DELETE CASCADE)",
                         "INSERT INTO notes VALUES (1, 'kept')", "INSERT INTO marks VALUES (1)"}) {
    ASSERT_TRUE(database->run({statement}));
  }
  // The first step replaces a table that marks refers to with ON DELETE CASCADE. Dropping it must
  // not delete the mark, or the join below would find nothing.
  Database::Schema schema = {.room = "notes",
                             .steps = {{"CREATE TABLE renewed (id INTEGER PRIMARY KEY, text, author DEFAULT 'nobody')",
                                        "INSERT INTO renewed (id, text) SELECT * FROM notes", "DROP TABLE notes",
                                        "ALTER TABLE renewed RENAME TO notes"},
                                       {"UPDATE notes SET text = text || '!'"}}};
  auto texts = [&] {
    std::vector<std::string> texts;
    auto prepared = database->prepare({schema});
    EXPECT_TRUE(prepared) << prepared.error().text();
    EXPECT_TRUE(
        database->read(context, {"SELECT author || text FROM notes, marks WHERE id = note"}, into(texts, textOf(0))));
    return texts;
  };
  // "nobody" is the new column's default, "kept" the old text, and "!" comes from the second step,
  // which ran once.
  EXPECT_EQ(texts(), std::vector<std::string>{"nobodykept!"});
  schema.steps.push_back({"UPDATE notes SET text = text || '?'", "INSERT INTO missing VALUES (1)"});
  EXPECT_FALSE(database->prepare({schema}));
  // Without its failing statement the step runs again from the start. Had the first try left its
  // "?", there would now be two.
  schema.steps.back().pop_back();
  EXPECT_EQ(texts(), std::vector<std::string>{"nobodykept!?"}) << "a step that failed has left nothing";
  // Now the program knows fewer steps than the file has been through: it must open it and change
  // nothing.
  schema.steps.resize(1);
  EXPECT_EQ(texts(), std::vector<std::string>{"nobodykept!?"});
}

// Runs `work` in a process of its own, which ends at once afterwards.
pid_t inChild(const std::function<bool()>& work) {
  // _exit skips the destructors and exit handlers copied from the parent, so the child doesn't
  // clean up the fixture or go on with the tests. What `work` returns reaches the parent only as
  // the exit status.
  auto child = ::fork();
  if (child == 0) ::_exit(work() ? 0 : 1);
  return child;
}

// A child that was killed by a signal counts as failed, too, as it has no exit status of its own.
bool endedWell(pid_t child) {
  int status = 0;
  return ::waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

TEST_F(DatabaseTest, ManyProcessesCanStartAtOnceWhateverTheyFind) {
  const std::pair<const char*, std::function<void()>> finds[] = {
      {"nothing", [] {}},
      {"a database without a log",
       [&] {
         sqlite3* old = nullptr;
         ASSERT_EQ(sqlite3_open(file.c_str(), &old), SQLITE_OK);
         EXPECT_EQ(sqlite3_exec(old, "CREATE TABLE other (id)", nullptr, nullptr, nullptr), SQLITE_OK);
         sqlite3_close(old);
       }},
      {"a damaged database", [&] { ASSERT_TRUE(files::create(file, damaged)); }},
  };
  // Who comes first is up to the scheduler, so several rounds give a clash more chances to show.
  for (int round = 0; round < 5; ++round) {
    for (const auto& [found, leave] : finds) {
      // The whole folder goes, so that no log and no file set aside is left from the round before.
      fs::remove_all(file.parent_path());
      ASSERT_TRUE(files::makeFolders(file.parent_path()));
      leave();
      std::vector<pid_t> children;
      for (int i = 0; i < 12; ++i) {
        // Each child adds one row, so 12 in the end means that none has replaced a file into which
        // another had already written.
        children.push_back(inChild([&] { return bool(open()->run({"INSERT INTO notes (text) VALUES ('a')"})); }));
      }
      for (auto child : children) EXPECT_TRUE(endedWell(child)) << found;
      EXPECT_EQ(count(*open()), 12) << found;
      // A second one would mean that a process took the fresh file of another for the damaged one.
      EXPECT_FALSE(fs::exists(file.string() + ".damaged-2")) << found;
    }
  }
}

TEST_F(DatabaseTest, AKilledProcessLosesNothingThatWasAcknowledged) {
  int told[2];
  ASSERT_EQ(::pipe(told), 0);
  auto child = inChild([&] {
    auto addMany = [](auto& transaction) -> Result<> {
      for (int i = 0; i < 5000; ++i) TRY(transaction.run({"INSERT INTO notes (text) VALUES (hex(zeroblob(1000)))"}));
      return {};
    };
    auto database = open();
    // The first transaction is finished and must survive. The second writes as many rows again but
    // is still open when the kill comes, so 5000 is right and 10000 would be wrong.
    return database->transact(addMany) && database->transact([&](auto& transaction) -> Result<> {
      TRY(addMany(transaction));
      // Sent only once the unfinished rows are written, so the parent doesn't kill too early.
      TRY(files::writeAll(told[1], "x"));
      return context.sleep(1h);
    });
  });
  char byte;
  EXPECT_EQ(::read(told[0], &byte, 1), 1);
  ::kill(child, SIGKILL);
  ::waitpid(child, nullptr, 0);
  EXPECT_EQ(count(*open()), 5000);
  for (int end : told) ::close(end);
}

TEST_F(DatabaseTest, AFullDiskUndoesTheWriteAndLosesNothingElse) {
  auto child = inChild([&] {
    auto database = open();
    if (!database->run({"INSERT INTO notes (text) VALUES ('a')"})) return false;
    ::signal(SIGXFSZ, SIG_IGN);
    // Files may grow to 1 MiB only, while 5000 rows of 2000 characters need about 10 MB. With
    // SIGXFSZ ignored, a write beyond the limit fails instead of ending the process.
    rlimit before{}, full{.rlim_cur = 1 << 20, .rlim_max = RLIM_INFINITY};
    ::getrlimit(RLIMIT_FSIZE, &before);
    ::setrlimit(RLIMIT_FSIZE, &full);
    auto written = database->transact([](auto& transaction) -> Result<> {
      for (int i = 0; i < 5000; ++i) {
        (void)transaction.run({"INSERT INTO notes (text) VALUES (hex(zeroblob(1000)))"});  // fails at some point
      }
      // Claims success although inserts have failed: transact() has to notice by itself and return
      // an error, rather than keep a part of the rows.
      return {};  // and nobody has looked
    });
    // Counted while the limit still holds, so reading must work on a full disk as well.
    bool kept = !written && count(*database) == 1;
    ::setrlimit(RLIMIT_FSIZE, &before);
    return kept && database->run({"INSERT INTO notes (text) VALUES ('b')"});
  });
  EXPECT_TRUE(endedWell(child));
  // The rows "a" and "b", from before and after the full disk.
  EXPECT_EQ(count(*open()), 2);
}

// An update may drop the whole wiki: that must neither take long nor as much room again.
TEST_F(DatabaseTest, DroppingATableWritesNothingOverWhatItHeld) {
  auto filled = open()->transact([](auto& transaction) -> Result<> {
    for (int i = 0; i < 2000; ++i) TRY(transaction.run({"INSERT INTO notes (text) VALUES (hex(zeroblob(1000)))"}));
    return {};
  });
  ASSERT_TRUE(filled);
  auto update = notes;
  update.steps.push_back({"DROP TABLE notes"});
  auto database = Database::open(file).value();
  ASSERT_TRUE(database->prepare({update}));
  // The table held about 4 MB (2000 rows of 2000 characters). Overwriting its pages would have put
  // about that much into the log, which has to stay below 1 MiB.
  EXPECT_LT(fs::file_size(file.string() + "-wal"), 1u << 20);
}

TEST_F(DatabaseTest, WritesThroughALinkAndWithoutADescriptorLeft) {
  open().reset();
  const auto elsewhere = folder.path() / "elsewhere.db";
  fs::rename(file, elsewhere);
  fs::create_symlink(elsewhere, file);
  auto database = open();
  rlimit before{};
  ::getrlimit(RLIMIT_NOFILE, &before);
  // With a limit of 0 no further descriptor can be opened, while those already open go on working.
  // The write has to manage with what was opened at the start.
  const rlimit none{.rlim_cur = 0, .rlim_max = before.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &none);
  auto written = database->run({"INSERT INTO notes (text) VALUES ('a')"});
  ::setrlimit(RLIMIT_NOFILE, &before);
  // Looked at only after the limit is restored, as reporting a failure may need a descriptor
  // itself.
  EXPECT_TRUE(written) << written.error().text();
}

// It leaves an empty folder behind, where everybody could read what is written.
TEST_F(DatabaseTest, IsNotMadeAnewWhereADiskWasLocked) {
  const fs::path data = file.parent_path(), locked = data.string() + "-locked";
  auto database = open();
  // The open files move along with the folder, so writing would still be possible; the Database
  // has to notice that its path leads elsewhere.
  fs::rename(data, locked);
  ASSERT_TRUE(files::makeFolders(data));
  EXPECT_FALSE(database->run({"INSERT INTO notes (text) VALUES ('a')"}));
  EXPECT_TRUE(fs::is_empty(data));
  // Now there is a valid database at the path, but not the one that was opened, so the write must
  // still be refused.
  fakes::need(Database::open(file)).reset();  // by a program that is started meanwhile
  EXPECT_FALSE(database->run({"INSERT INTO notes (text) VALUES ('a')"}));

  fs::remove_all(data);
  fs::rename(locked, data);
  // The same Database works again once its own file is back, without being opened anew.
  EXPECT_TRUE(database->run({"INSERT INTO notes (text) VALUES ('a')"}));
}

// A home may lie on a server, and its user be signed in twice.
TEST_F(DatabaseTest, BelongsToOneComputerAtATime) {
  open().reset();
  const auto note = file.string() + ".computer";
  // The second line of the note is the name that the message shows.
  ASSERT_TRUE(files::overwrite(note, "other\nroom-7"));
  Descriptor other(::open(note.c_str(), O_RDONLY | O_CLOEXEC));
  // The lock tells that the other computer is still at work. Once it is released, the same note no
  // longer stands in the way.
  ASSERT_EQ(::flock(other.number(), LOCK_SH), 0);
  EXPECT_EQ(Database::open(file).error().text(),
            "Pelora is still open on another computer, room-7: quit it there first");
  other.close();
  // Two at once on this computer are fine.
  auto first = open(), second = open();
  EXPECT_EQ(count(*second), 0);
}

TEST_F(DatabaseTest, KeepsNothingOfWhatIsDeleted) {
  auto database = open();
  // 9000 zero bytes give 9000 times "secret ", 63000 characters in all, which fill many pages and
  // not just a corner of one.
  ASSERT_TRUE(database->run({"INSERT INTO notes (text) VALUES (replace(hex(zeroblob(9000)), '00', 'secret '))"}));
  ASSERT_TRUE(database->run({"DELETE FROM notes"}));
  // Closing brings the log into the file, so that what is searched next is its final state.
  database.reset();
  EXPECT_EQ(files::read(file)->find("secret"), std::string::npos);
}

TEST_F(DatabaseTest, LeavesWhatAStartOnAFullDiskNeeds) {
  auto database = open();
  ASSERT_TRUE(database->run({"INSERT INTO notes (text) VALUES ('a')"}));
  database.reset();
  // Both files stay after closing, the log emptied and the other with its room, so that they
  // needn't be made at the next start.
  EXPECT_EQ(fs::file_size(file.string() + "-wal"), 0u);
  EXPECT_GT(fs::file_size(file.string() + "-shm"), 0u);
}

TEST_F(DatabaseTest, ADamagedFileIsKeptAndAFreshOneTakesItsPlace) {
  ASSERT_TRUE(files::makeFolders(file.parent_path()));
  ASSERT_TRUE(files::create(file, damaged));
  EXPECT_EQ(count(*open()), 0);
  EXPECT_EQ(files::read(file.string() + ".damaged-1").value(), damaged);

  ASSERT_TRUE(files::remove(file));
  // A folder in the file's place makes opening fail in another way than damage does, and nothing
  // may be set aside for that.
  ASSERT_TRUE(files::makeFolders(file));
  EXPECT_FALSE(Database::open(file)) << "what can't be read isn't damaged";
  EXPECT_FALSE(fs::exists(file.string() + ".damaged-2"));
}

TEST_F(DatabaseTest, DamageFoundLaterIsMendedInEveryProcess) {
  auto write = [](Database& database) { return database.run({"INSERT INTO notes (text) VALUES ('a')"}); };
  auto first = open(), second = open();
  ASSERT_TRUE(write(*first));
  EXPECT_EQ(count(*second), 1);
  // The table's first page, with the log written back and nobody who still has it in memory.
  std::int64_t page = 0;
  // Pages are counted from 1, so page 2 starts at byte 4096, hence the page - 1 below.
  ASSERT_TRUE(
      second->read(context, {"SELECT rootpage FROM sqlite_schema WHERE name = 'notes'"}, into(page, numberOf(0))));
  // Closing both empties their caches; a page still in memory would hide the damage.
  first.reset(), second.reset();
  std::fstream(file).seekp((page - 1) * 4096).write(damaged.data(), 4096);
  first = open(), second = open();
  const auto old = first->file();
  // A transaction that meets damage returns the error, while the single statement on the other
  // Database below succeeds.
  auto met = first->transact([](auto& transaction) -> Result<> {
    TRY(transaction.run({"INSERT INTO notes (text) VALUES ('a')"}));
    return {};
  });
  ASSERT_FALSE(met);
  EXPECT_TRUE(met.error().is(errors::damaged));

  ASSERT_TRUE(write(*second));
  EXPECT_TRUE(first->transact([&](auto& transaction) -> Result<> {
    // The first Database has moved to the new file as well; staying with the old one would split
    // the two.
    EXPECT_NE(transaction.file(), old);
    return {};
  }));
  ASSERT_TRUE(write(*first));
  // One row from each Database since the mending. The one from before lay on the overwritten page
  // and is lost.
  EXPECT_EQ(count(*first), 2);
  EXPECT_EQ(count(*second), 2);
  first.reset();
  EXPECT_EQ(count(*open()), 2);
}

TEST_F(DatabaseTest, WhatCanStillBeReadOfADamagedFileIsTakenOver) {
  auto numbers = [](const Database& database, std::string_view query) {
    std::vector<std::int64_t> numbers;
    EXPECT_TRUE(database.read(context, {query}, into(numbers, numberOf(0))));
    return numbers;
  };
  // Both kinds of table are tried because SQLite stores them differently: one by row number, the
  // other like an index.
  for (std::string kind : {"", "WITHOUT ROWID"}) {
    const auto messages = "CREATE TABLE messages (id INTEGER PRIMARY KEY, text)" + kind;
    // The tables of the chat are worth rescuing, whereas those listed as copies are made anew and
    // start out empty.
    std::vector<Database::Schema> schemas = {
        {.room = "chat", .steps = {{messages, "CREATE TABLE marks (message REFERENCES messages)"}}},
        {.room = "wiki", .copies = {"documents"}, .copySteps = {{"CREATE TABLE documents (id INTEGER PRIMARY KEY)"}}}};
    auto start = [&] {
      auto database = Database::open(file).value();
      EXPECT_TRUE(database->prepare(schemas));
      return database;
    };
    fs::remove_all(file.parent_path());
    auto written = start()->transact([](auto& transaction) -> Result<> {
      TRY(transaction.run({"INSERT INTO documents VALUES (1)"}));
      for (int id = 1; id <= 1000; ++id) {
        TRY(transaction.run({"INSERT INTO messages VALUES (?, hex(zeroblob(400)))", {id}}));
      }
      TRY(transaction.run({"INSERT INTO marks SELECT id FROM messages"}));
      // None of the schemas knows this table, yet it has to be taken over, too.
      TRY(transaction.run({"CREATE TABLE of_later_release AS SELECT 5 AS number"}));
      return {};
    });
    ASSERT_TRUE(written);
    // Overwrites the page in the middle, rounded down to where one starts: for 1,000,000 bytes,
    // 500,000 / 4096 is 122, so from byte 499,712. The Database that wrote the rows is closed by
    // now.
    std::fstream(file).seekp(std::streamoff(fs::file_size(file) / 2 / 4096 * 4096)).write(damaged.data(), 4096);

    // Added after the damage, so the rescued rows have to go through this step as well: each must
    // end up with 7.
    schemas[0].steps.push_back({"ALTER TABLE messages ADD COLUMN sent", "UPDATE messages SET sent = 7"});
    auto database = start();
    EXPECT_EQ(numbers(*database, "SELECT DISTINCT sent FROM messages"), std::vector<std::int64_t>{7}) << kind;
    // Each text has 800 characters, so this is the number of messages left. A page holds only
    // about five, so some must be missing, but fewer than ten.
    auto length = numbers(*database, "SELECT sum(length(text)) / 800 FROM messages").front();
    EXPECT_GT(length, 990) << kind;
    EXPECT_LT(length, 1000) << kind;
    // 1 + 1000: both ends are there, so reading went on behind the damaged page instead of
    // stopping at it.
    EXPECT_EQ(numbers(*database, "SELECT min(id) + max(id) FROM messages"), std::vector<std::int64_t>{1001}) << kind;
    // Marks stay even where the message they refer to is lost.
    EXPECT_EQ(numbers(*database, "SELECT count(*) FROM marks"), std::vector<std::int64_t>{1000}) << kind;
    EXPECT_EQ(numbers(*database, "SELECT count(*) FROM documents"), std::vector<std::int64_t>{0}) << kind;
    EXPECT_EQ(numbers(*database, "SELECT number FROM of_later_release"), std::vector<std::int64_t>{5}) << kind;

    // Once only: what was deleted since doesn't come back.
    ASSERT_TRUE(database->run({"DELETE FROM marks"}));
    database.reset();
    EXPECT_EQ(numbers(*start(), "SELECT count(*) FROM marks"), std::vector<std::int64_t>{0}) << kind;
  }
}

TEST_F(DatabaseTest, ADamagedSearchIndexIsBuiltAnew) {
  auto database = open();
  ASSERT_TRUE(database->run({"CREATE VIRTUAL TABLE pages USING fts5(text)"}));
  ASSERT_TRUE(database->run({"INSERT INTO pages VALUES ('one'), ('two')"}));
  // Spoils the index, which fts5 keeps in a table of its own, while the text in another table
  // stays whole and can be indexed again.
  ASSERT_TRUE(database->run({"UPDATE pages_data SET block = x'ffffffffffffffff'"}));
  std::vector<std::string> found;
  EXPECT_TRUE(database->read(context, {"SELECT text FROM pages('two')"}, into(found, textOf(0))));
  EXPECT_EQ(found, std::vector<std::string>{"two"});
  // Only the index was rebuilt: the file itself must not be treated as damaged and set aside.
  EXPECT_FALSE(fs::exists(file.string() + ".damaged-1"));
}

// Agents go on for days, also beside the next version, whose tables they may not know.
TEST_F(DatabaseTest, AProgramThatIsTooOldForTheFileSaysSo) {
  auto database = open();
  // The first names a module that SQLite doesn't know, the second a tokenizer; both have to lead
  // to the same advice.
  for (auto table : {"CREATE VIRTUAL TABLE pages USING later(text)",
                     "CREATE VIRTUAL TABLE pages USING fts5(text, tokenize='later')"}) {
    EXPECT_THAT(database->run({table}).error().text(), testing::StartsWith("Pelora has been updated: restart it"));
  }
}

TEST_F(DatabaseTest, ServesReadersAndWritersAtOnce) {
  auto database = open();
  // Counts the writers still at work, so that the readers go on until the last is done. Within
  // this test the name hides the fixture's open().
  std::atomic<int> open = 4;
  std::vector<std::thread> threads;
  for (int writer = 0; writer < 4; ++writer) {
    threads.emplace_back([&] {
      for (int i = 0; i < 50; ++i) {
        // Rows come in pairs, so a reader that counts an odd number has seen half a transaction.
        auto written = database->transact([](auto& transaction) -> Result<> {
          TRY(transaction.run({"INSERT INTO notes (text) VALUES ('a')"}));
          TRY(transaction.run({"INSERT INTO notes (text) VALUES ('b')"}));
          return {};
        });
        EXPECT_TRUE(written) << written.error().text();
      }
      --open;
    });
  }
  for (int reader = 0; reader < 8; ++reader) {
    threads.emplace_back([&] {
      while (open > 0) EXPECT_EQ(count(*database) % 2, 0);
    });
  }
  for (auto& thread : threads) thread.join();
  // 4 writers, 50 transactions each, 2 rows in each.
  EXPECT_EQ(count(*database), 400);
}

}  // namespace
}  // namespace pelora

#pragma once

#include <sqlite3.h>

#include "base/tasks.h"
#include "bridge/database.h"
#include "bridge/database_file.h"

namespace pelora {

// One connection to the file, in the hands of one thread at a time.
class Database::Connection {
 public:
  enum class Access { read, write };
  static Result<std::unique_ptr<Connection>> open(const fs::path& file, Access access);
  ~Connection();

  Access access() const { return access_; }
  ino_t file() const { return file_; }  // its identity

  // What statements have found since the last call.
  enum class Damage { none, ofIndex, ofFile };
  Damage takeDamage() { return std::exchange(damage_, Damage::none); }

  // What the connection does from now on ends with this context; without one it goes on to its end.
  void obey(const Context* context) { context_ = context; }

  // Returns how many rows were changed.
  Result<std::int64_t> run(const Query& query, const RowHandler& row = {});

  // What has to be waited for before the writes since the last call are safe from a power cut; null when
  // they are, or there were none.
  std::shared_ptr<database_file::LogSync> unsafeWrites();

  // After an error of the disk: brings all that the log had into the database, and begins a new one.
  Result<> mendLog();

  // For a damaged file: makes its tables in `fresh`, which has none yet, and fills them with what can still be read.
  // Patterns name those `unwanted`.
  Result<> copyAll(Transaction& fresh, const std::vector<std::string>& unwanted);

  // For steps, which may find search indexes of earlier releases.
  Result<> knowEarlierIndexes();

  // Gives back the memory in which pages are kept.
  void forgetPages() { sqlite3_db_release_memory(database_); }

  bool inTransaction() const { return !sqlite3_get_autocommit(database_); }
  std::int64_t lastRowID() const { return sqlite3_last_insert_rowid(database_); }

 private:
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
  };
  using Statement = std::unique_ptr<sqlite3_stmt, Finalize>;

  Connection(Access access, ino_t file) : access_(access), file_(file) {}
  static int waitForOthers(void* self, int waitedBefore);
  static int hasToStop(void* self);

  Result<> prepareToWrite();
  Result<bool> keepLog();
  Result<std::shared_ptr<database_file::LogSync>> openLog();
  Result<> copyRows(Transaction& fresh, const std::string& table);
  Result<Statement> take(std::string_view text);
  void giveBack(Statement statement);
  Result<> bind(sqlite3_stmt* statement, const std::vector<SQLValue>& values);
  Failure failure();

  const Access access_;
  const ino_t file_;
  sqlite3* database_ = nullptr;
  const Context* context_ = nullptr;
  Clock::time_point waitingSince_;
  std::vector<Statement> idle_;  // the last used one at the end
  std::shared_ptr<database_file::LogSync> log_;
  unsigned version_ = 0;  // of the data, when unsafeWrites() was last called
  Damage damage_ = Damage::none;
};

}  // namespace pelora

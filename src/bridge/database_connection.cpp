/*
 * Runs SQL statements on one SQLite connection and turns SQLite's result codes into this program's
 * errors. A statement is taken from the idle ones or prepared, gets its values, is stepped through
 * its rows and goes back to the idle ones, also when it fails. The context given to obey() governs
 * this: the progress and busy handlers look at it, and failure() reports its cause in place of
 * SQLite's code. A connection that writes prepares the log as well, and unsafeWrites() tells its
 * caller what to wait for.
 */
#include "bridge/database_connection.h"

#include "base/text.h"
#include "bridge/search_tokens.h"

namespace pelora {

namespace {

constexpr auto longestWait = 10s;               // for another process that writes
constexpr std::size_t mostIdleStatements = 64;  // of one connection

// An extended code has its primary code in the low byte: SQLITE_CONSTRAINT_UNIQUE is 2067, and
// 2067 & 0xFF is 19, SQLITE_CONSTRAINT. So the two that mean a duplicate are compared whole first;
// other broken constraints, such as a foreign key, become errors::other.
const ErrorKind& kindOf(int code) {
  if (code == SQLITE_CONSTRAINT_UNIQUE || code == SQLITE_CONSTRAINT_PRIMARYKEY) return errors::exists;
  switch (code & 0xFF) {
    case SQLITE_ERROR: return errors::unfitting;
    case SQLITE_BUSY:
    case SQLITE_LOCKED: return errors::timedOut;
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB: return errors::damaged;
    case SQLITE_PERM:
    case SQLITE_READONLY: return errors::denied;
    case SQLITE_TOOBIG: return errors::tooLarge;
    default: return errors::other;
  }
}

int bindValue(sqlite3_stmt* statement, int place, const SQLValue& value) {
  // The values outlive the statement's run, so nothing is copied. A null pointer would mean NULL.
  auto start = [](std::string_view bytes) { return bytes.data() ? bytes.data() : ""; };
  if (auto* number = std::get_if<std::int64_t>(&value.value)) return sqlite3_bind_int64(statement, place, *number);
  if (auto* number = std::get_if<double>(&value.value)) return sqlite3_bind_double(statement, place, *number);
  if (auto* text = std::get_if<SQLText>(&value.value)) {
    auto view = text->view();
    return sqlite3_bind_text64(statement, place, start(view), view.size(), SQLITE_STATIC, SQLITE_UTF8);
  }
  if (auto* blob = std::get_if<SQLBytes>(&value.value)) {
    auto view = blob->bytes.view();
    return sqlite3_bind_blob64(statement, place, start(view), view.size(), SQLITE_STATIC);
  }
  return sqlite3_bind_null(statement, place);
}

}  // namespace

Result<std::unique_ptr<Database::Connection>> Database::Connection::open(const fs::path& file, Access access) {
  // The identity is read before SQLite opens the file and again at the end. If setAside() puts
  // another file there in between, the two differ and the connection is dropped.
  std::unique_ptr<Connection> connection(new Connection(access, database_file::identityOf(file)));
  auto& database = connection->database_;
  int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE;
  // Without SQLITE_OPEN_CREATE a missing file is an error, not a new database. The handle is
  // normally set even on failure, so failure() can ask it for the reason and the destructor closes
  // it.
  if (sqlite3_open_v2(file.c_str(), &database, flags, nullptr) != SQLITE_OK) return connection->failure();
  sqlite3_busy_handler(database, waitForOthers, connection.get());
  sqlite3_progress_handler(database, 1000, hasToStop, connection.get());
  // The log and its index stay, emptied, when the last connection closes: a full disk has no room for new ones.
  int keep = 1;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_PERSIST_WAL, &keep);
  TRY(addSearchTokens(database));
  TRY(connection->run({"PRAGMA journal_size_limit = 20000000"}));
  if (access == Access::write) {
    TRY(connection->prepareToWrite());
  } else {
    TRY(connection->run({"PRAGMA query_only = ON"}));
  }
  // The database and its log could be of two different files.
  if (database_file::identityOf(file) != connection->file_) return fail("replaced a moment ago");
  return connection;
}

Result<> Database::Connection::knowEarlierIndexes() {
  for (const auto& names : earlierSearchRules) TRY(addSearchTokens(database_, names));
  return {};
}

Result<> Database::Connection::prepareToWrite() {
  // A log is written with each transaction, and waited for by whoever needs it. Elsewhere SQLite itself
  // waits for the disk, once for each transaction.
  auto hasLog = TRY(keepLog());
  TRY(run({hasLog ? "PRAGMA synchronous = NORMAL" : "PRAGMA synchronous = FULL"}));
  if (hasLog) log_ = TRY(openLog());
  TRY(run({"PRAGMA foreign_keys = ON"}));
  // Much is written at times: 8 MiB of pages while that lasts, and a log of up to 16 MiB.
  TRY(run({"PRAGMA cache_size = -8000"}));
  TRY(run({"PRAGMA wal_autocheckpoint = 4000"}));
  TRY(run({"PRAGMA secure_delete = ON"}));  // what is deleted has to be gone
  // Called for its side effect: version_ starts at 0, so without this the first real call could
  // report a write that never happened.
  unsafeWrites();
  return {};
}

// False where the file system can't have one.
Result<bool> Database::Connection::keepLog() {
  // A file that has none yet can't be switched over while others use it, and SQLite fails then without
  // calling waitForOthers.
  for (int waits = 0;; ++waits) {
    std::string mode;
    auto asked = run({"PRAGMA journal_mode = WAL"}, into(mode, textOf(0)));
    // SQLite answers with the mode now in force, so a refusal shows as another name here and not
    // as an error.
    if (asked) return mode == "wal";
    // The first call passes 0, which starts the clock in waitForOthers(). That sleeps before each
    // new try, and ends the loop when the time is up or the context ends.
    if (!asked.error().is(errors::timedOut) || !waitForOthers(this, waits)) return fail(asked.error());
  }
}

Result<std::shared_ptr<database_file::LogSync>> Database::Connection::openLog() {
  TRY(run({"PRAGMA schema_version"}));  // the first to read makes the log
  return database_file::LogSync::open(sqlite3_filename_wal(sqlite3_db_filename(database_, "main")));
}

// A LogSync keeps its error, so a new one has to take its place, and only once the checkpoint has
// emptied the log. The first column of the answer is 0 when nobody was in the way; busy starts at
// 1 so that no answer counts as in use.
Result<> Database::Connection::mendLog() {
  if (!log_ || !log_->broken()) return {};
  std::int64_t busy = 1;
  TRY(run({"PRAGMA wal_checkpoint(TRUNCATE)"}, into(busy, numberOf(0))));
  if (busy != 0) return fail(errors::timedOut, "the log that a faulty disk has broken is still in use");
  log_ = TRY(openLog());
  return {};
}

Database::Connection::~Connection() {
  // Members would be destroyed only after this body, but sqlite3_close() refuses to close while
  // statements exist.
  idle_.clear();
  sqlite3_close(database_);
}

int Database::Connection::hasToStop(void* self) {
  const auto* context = static_cast<Connection*>(self)->context_;
  return context && context->ended();
}

// SQLite calls this with 0, 1, 2 and so on for one wait, so the start is noted only at 0. Pauses
// grow from 1 ms to 50 ms, reached at the 50th call. Returning 0 makes SQLite give up with
// SQLITE_BUSY, which failure() then tells apart by the context.
int Database::Connection::waitForOthers(void* self, int waitedBefore) {
  auto& connection = *static_cast<Connection*>(self);
  if (waitedBefore == 0) connection.waitingSince_ = Clock::now();
  if (Clock::now() - connection.waitingSince_ > longestWait) return 0;
  auto pause = std::min<Duration>(1ms * (1 + waitedBefore), 50ms);
  return bool((connection.context_ ? *connection.context_ : Context()).sleep(pause));
}

Result<std::int64_t> Database::Connection::run(const Query& query, const RowHandler& row) {
  if (context_ && context_->ended()) return fail(context_->cause());
  auto taken = TRY(take(query.text.view()));
  auto* statement = taken.get();
  // Gives the statement back on every way out, but after the return value is made: failure() must
  // read the error before the reset.
  struct Use {
    Connection& connection;
    Statement& statement;
    ~Use() { connection.giveBack(std::move(statement)); }
  } use{*this, taken};
  TRY(bind(statement, query.values));

  // sqlite3_changes64() keeps the count of the last change: after a DELETE of 5 rows, a SELECT
  // would still find 5. The total stays the same then, so 0 is returned.
  auto changesBefore = sqlite3_total_changes64(database_);
  int state = SQLITE_ROW;
  while ((state = sqlite3_step(statement)) == SQLITE_ROW) {
    if (row && !row(Row(statement))) break;
  }
  // A handler that stops early leaves SQLITE_ROW here, which counts as success.
  if (state != SQLITE_ROW && state != SQLITE_DONE) return failure();
  return sqlite3_total_changes64(database_) == changesBefore ? 0 : sqlite3_changes64(database_);
}

std::shared_ptr<database_file::LogSync> Database::Connection::unsafeWrites() {
  unsigned version = 0;
  sqlite3_file_control(database_, "main", SQLITE_FCNTL_DATA_VERSION, &version);
  // The exchange stores the new version and compares the old one. A commit through this connection
  // changes it; one through another may do so too, which costs no more than a needless wait.
  // Without a log, log_ is null and nothing has to be waited for.
  return std::exchange(version_, version) == version ? nullptr : log_;
}

// An idle statement of that text, or a new one.
Result<Database::Connection::Statement> Database::Connection::take(std::string_view text) {
  for (auto at = idle_.rbegin(); at != idle_.rend(); ++at) {
    if (text != sqlite3_sql(at->get())) continue;
    // The statement leaves the list while in use, so a handler that runs the same text gets one of
    // its own.
    auto statement = std::move(*at);
    // The base of a reverse iterator lies one element further on: for the last statement at.base()
    // is end(), and std::next(at).base() is the statement itself.
    idle_.erase(std::next(at).base());
    return statement;
  }
  sqlite3_stmt* made = nullptr;
  const char* rest = nullptr;
  int state = sqlite3_prepare_v3(database_, text.data(), int(text.size()), SQLITE_PREPARE_PERSISTENT, &made, &rest);
  if (state != SQLITE_OK) return failure();
  Statement statement(made);
  // Text that is blank or only a comment gives a null statement. "SELECT 1; SELECT 2" leaves the
  // second one in rest and is refused, as it would silently not run.
  if (!statement || !text::isBlank(text.substr(std::size_t(rest - text.data())))) return fail("not one statement");
  return statement;
}

void Database::Connection::giveBack(Statement statement) {
  sqlite3_reset(statement.get());
  // The bindings point into the caller's query, which may be gone before the statement is used
  // again.
  sqlite3_clear_bindings(statement.get());
  if (idle_.size() == mostIdleStatements) idle_.erase(idle_.begin());
  idle_.push_back(std::move(statement));
}

Result<> Database::Connection::bind(sqlite3_stmt* statement, const std::vector<SQLValue>& values) {
  auto places = sqlite3_bind_parameter_count(statement);
  // SQLite would take a place without a value as NULL, so a wrong count has to fail here.
  if (places != int(values.size())) return fail("{} values for a statement with {}", values.size(), places);
  for (int i = 0; i < places; ++i) {
    if (bindValue(statement, i + 1, values[std::size_t(i)]) != SQLITE_OK) return failure();
  }
  return {};
}

Failure Database::Connection::failure() {
  auto code = sqlite3_extended_errcode(database_);
  // Both handlers can stop a statement because the context ended. With a live context, SQLITE_BUSY
  // means that the wait took too long, and becomes errors::timedOut.
  bool stopped = (code & 0xFF) == SQLITE_INTERRUPT || (code & 0xFF) == SQLITE_BUSY;
  if (stopped && context_ && context_->ended()) return fail(context_->cause());
  auto& kind = kindOf(code);
  std::string reason = sqlite3_errmsg(database_);
  bool isOfOtherRelease = reason.starts_with("no such ") || reason == "error in tokenizer constructor";
  if (isOfOtherRelease) return fail(kind, "Pelora has been updated: restart it, and your agents, too ({})", reason);
  auto number = sqlite3_system_errno(database_);
  bool ofSystem = (code & 0xFF) == SQLITE_IOERR || (code & 0xFF) == SQLITE_CANTOPEN;
  if (ofSystem && number != 0) reason += ": " + Error::ofSystem(number).text();
  bool ofIndex = code == SQLITE_CORRUPT_VTAB || code == SQLITE_CORRUPT_INDEX;
  // Damage is ordered by severity, so a damaged index found later can't hide a damaged file before
  // takeDamage() is called.
  if (&kind == &errors::damaged) damage_ = std::max(damage_, ofIndex ? Damage::ofIndex : Damage::ofFile);
  return fail(kind, "{}", reason);
}

}  // namespace pelora

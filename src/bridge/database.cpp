#include "bridge/database.h"

#include <sqlite3.h>

#include "base/queue.h"
#include "base/text.h"

namespace pelora {

namespace {

constexpr auto longestWait = 10s;               // for another process that writes
constexpr std::size_t mostIdleStatements = 64;  // of one connection
constexpr std::size_t mostIdleReaders = 4;
constexpr int stepsBetweenChecks = 1000;  // of SQLite's machine, a fraction of a millisecond

struct Finalize {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using Statement = std::unique_ptr<sqlite3_stmt, Finalize>;

const ErrorKind& kindOf(int code) {
  if (code == SQLITE_CONSTRAINT_UNIQUE || code == SQLITE_CONSTRAINT_PRIMARYKEY) return errors::exists;
  switch (code & 0xFF) {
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

// An empty database that keeps a write-ahead log from its first byte on. Switching a file over later
// fails for all but one of several processes that start at once.
Result<std::string> emptyDatabase() {
  sqlite3* memory = nullptr;
  sqlite3_open(":memory:", &memory);
  sqlite3_exec(memory, "PRAGMA user_version = 0", nullptr, nullptr, nullptr);
  sqlite3_int64 size = 0;
  auto* bytes = reinterpret_cast<char*>(sqlite3_serialize(memory, "main", &size, 0));
  std::string content;
  if (bytes) content.assign(bytes, std::size_t(size));
  sqlite3_free(bytes);
  sqlite3_close(memory);
  if (content.empty()) return fail("out of memory");
  content[18] = content[19] = 2;  // the format's write and read version: 2 is with such a log
  return content;
}

}  // namespace

bool Row::isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
std::int64_t Row::number(int column) const { return sqlite3_column_int64(statement_, column); }
double Row::real(int column) const { return sqlite3_column_double(statement_, column); }

std::string_view Row::view(int column) const {
  auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement_, column));
  return {bytes, std::size_t(sqlite3_column_bytes(statement_, column))};
}

std::optional<std::int64_t> Row::maybeNumber(int column) const {
  return isNull(column) ? std::nullopt : std::optional(number(column));
}

std::optional<std::string> Row::maybeText(int column) const {
  return isNull(column) ? std::nullopt : std::optional(text(column));
}

// One connection to the file, in the hands of one thread at a time.
class Database::Connection {
 public:
  enum class Access { read, write };
  static Result<std::unique_ptr<Connection>> open(const fs::path& file, Access access);
  explicit Connection(Access kind) : access(kind) {}
  ~Connection();

  const Access access;

  // What the connection does from now on ends with this context; without one it goes on to its end.
  void obey(const Context* context) { context_ = context; }

  // Returns how many rows were changed.
  Result<std::int64_t> run(const Query& query, const RowHandler& row = {});

  // Gives back the memory in which pages are kept.
  void forgetPages() { sqlite3_db_release_memory(database_); }

  bool inTransaction() const { return !sqlite3_get_autocommit(database_); }
  std::int64_t lastRowID() const { return sqlite3_last_insert_rowid(database_); }

 private:
  static int waitForOthers(void* self, int waitedBefore);
  static int hasToStop(void* self);

  Result<Statement> take(std::string_view text);
  void giveBack(Statement statement);
  Result<> bind(sqlite3_stmt* statement, const std::vector<SQLValue>& values);
  Failure failure() const;

  sqlite3* database_ = nullptr;
  const Context* context_ = nullptr;
  Clock::time_point waitingSince_;
  std::vector<Statement> idle_;  // the last used one at the end
};

Result<std::unique_ptr<Database::Connection>> Database::Connection::open(const fs::path& file, Access access) {
  auto connection = std::make_unique<Connection>(access);
  auto& database = connection->database_;
  int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE;
  if (sqlite3_open_v2(file.c_str(), &database, flags, nullptr) != SQLITE_OK) return connection->failure();
  sqlite3_busy_handler(database, waitForOthers, connection.get());
  sqlite3_progress_handler(database, stepsBetweenChecks, hasToStop, connection.get());
  if (access == Access::read) {
    TRY(connection->run({"PRAGMA query_only = ON"}));
  } else {
    TRY(connection->run({"PRAGMA journal_mode = WAL"}));
    TRY(connection->run({"PRAGMA synchronous = FULL"}));  // what was acknowledged survives a power cut
    TRY(connection->run({"PRAGMA foreign_keys = ON"}));
    // Much is written at times: 8 MiB of pages while that lasts, and a log of up to 16 MiB.
    TRY(connection->run({"PRAGMA cache_size = -8000"}));
    TRY(connection->run({"PRAGMA wal_autocheckpoint = 4000"}));
  }
  return connection;
}

Database::Connection::~Connection() {
  idle_.clear();
  sqlite3_close(database_);
}

int Database::Connection::waitForOthers(void* self, int waitedBefore) {
  auto& connection = *static_cast<Connection*>(self);
  if (waitedBefore == 0) connection.waitingSince_ = Clock::now();
  if (Clock::now() - connection.waitingSince_ > longestWait) return 0;
  auto pause = std::min<Duration>(1ms * (1 + waitedBefore), 50ms);
  return bool((connection.context_ ? *connection.context_ : Context()).sleep(pause));
}

int Database::Connection::hasToStop(void* self) {
  auto* context = static_cast<Connection*>(self)->context_;
  return context && context->ended();
}

Result<std::int64_t> Database::Connection::run(const Query& query, const RowHandler& row) {
  auto taken = TRY(take(query.text.view()));
  auto* statement = taken.get();
  struct Use {
    Connection& connection;
    Statement& statement;
    ~Use() { connection.giveBack(std::move(statement)); }
  } use{*this, taken};
  TRY(bind(statement, query.values));

  auto changesBefore = sqlite3_total_changes64(database_);
  int state = SQLITE_ROW;
  while ((state = sqlite3_step(statement)) == SQLITE_ROW) {
    if (row && !row(Row(statement))) break;
  }
  if (state != SQLITE_ROW && state != SQLITE_DONE) return failure();
  return sqlite3_total_changes64(database_) == changesBefore ? 0 : sqlite3_changes64(database_);
}

// An idle statement of that text, or a new one.
Result<Statement> Database::Connection::take(std::string_view text) {
  for (auto at = idle_.rbegin(); at != idle_.rend(); ++at) {
    if (text != sqlite3_sql(at->get())) continue;
    auto statement = std::move(*at);
    idle_.erase(std::next(at).base());
    return statement;
  }
  sqlite3_stmt* made = nullptr;
  const char* rest = nullptr;
  int state = sqlite3_prepare_v3(database_, text.data(), int(text.size()), SQLITE_PREPARE_PERSISTENT, &made, &rest);
  if (state != SQLITE_OK) return failure();
  Statement statement(made);
  if (!statement || !text::isBlank(text.substr(std::size_t(rest - text.data())))) return fail("not one statement");
  return statement;
}

void Database::Connection::giveBack(Statement statement) {
  sqlite3_reset(statement.get());
  sqlite3_clear_bindings(statement.get());
  if (idle_.size() == mostIdleStatements) idle_.erase(idle_.begin());
  idle_.push_back(std::move(statement));
}

Result<> Database::Connection::bind(sqlite3_stmt* statement, const std::vector<SQLValue>& values) {
  auto places = sqlite3_bind_parameter_count(statement);
  if (places != int(values.size())) return fail("{} values for a statement with {}", values.size(), places);
  for (int i = 0; i < places; ++i) {
    if (bindValue(statement, i + 1, values[std::size_t(i)]) != SQLITE_OK) return failure();
  }
  return {};
}

Failure Database::Connection::failure() const {
  auto code = sqlite3_extended_errcode(database_);
  bool stopped = (code & 0xFF) == SQLITE_INTERRUPT || (code & 0xFF) == SQLITE_BUSY;
  if (stopped && context_ && context_->ended()) return fail(context_->cause());
  std::string reason = sqlite3_errmsg(database_);
  auto number = sqlite3_system_errno(database_);
  bool ofSystem = (code & 0xFF) == SQLITE_IOERR || (code & 0xFF) == SQLITE_CANTOPEN;
  if (ofSystem && number != 0) reason += ": " + Error::ofSystem(number).text();
  return fail(kindOf(code), "{}", reason);
}

struct Database::State {
  explicit State(fs::path path) : file(std::move(path)) {}

  // A connection in use; it goes back by itself.
  struct GiveBack {
    State* state;
    void operator()(Connection* connection) const { state->keep(std::unique_ptr<Connection>(connection)); }
  };
  using Lease = std::unique_ptr<Connection, GiveBack>;

  Result<Lease> reader(const Context& context);
  Result<Lease> writer(const Context& context);  // waits for whoever has it
  void keep(std::unique_ptr<Connection> connection);

  const fs::path file;
  Queue<std::unique_ptr<Connection>> idleWriter{1};
  std::mutex mutex;
  std::vector<std::unique_ptr<Connection>> idleReaders;

  // The database for which this thread has the writer: waiting for it again would never end.
  static thread_local const State* writing;
};

thread_local const Database::State* Database::State::writing = nullptr;

Result<Database::State::Lease> Database::State::reader(const Context& context) {
  if (context.ended()) return fail(context.cause());
  std::unique_ptr<Connection> connection;
  {
    std::lock_guard lock(mutex);
    if (!idleReaders.empty()) {
      connection = std::move(idleReaders.back());
      idleReaders.pop_back();
    }
  }
  if (!connection) connection = TRY(Connection::open(file, Connection::Access::read));
  connection->obey(&context);
  return Lease(connection.release(), {this});
}

Result<Database::State::Lease> Database::State::writer(const Context& context) {
  if (context.ended()) return fail(context.cause());
  if (writing == this) return fail("a transaction of this thread is still open");
  auto connection = idleWriter.pop(context);
  if (!connection) return fail(context.cause());
  writing = this;
  (*connection)->obey(&context);
  return Lease(connection->release(), {this});
}

void Database::State::keep(std::unique_ptr<Connection> connection) {
  connection->obey(nullptr);
  if (connection->access == Connection::Access::write) {
    writing = nullptr;
    connection->forgetPages();
    idleWriter.offer(std::move(connection));
    return;
  }
  // The one that is used next keeps its pages; more of them would be a burden on an idle process.
  std::lock_guard lock(mutex);
  if (!idleReaders.empty()) idleReaders.back()->forgetPages();
  if (idleReaders.size() < mostIdleReaders) idleReaders.push_back(std::move(connection));
}

Result<std::unique_ptr<Database>> Database::open(const fs::path& file) {
  TRY(files::makeFolders(file.parent_path()));
  if (!fs::exists(file)) {
    auto created = files::create(file, TRY(emptyDatabase()));
    if (!created && !created.error().is(errors::exists)) return fail(created.error());
  }
  auto writer = Connection::open(file, Connection::Access::write);
  if (!writer) return fail(writer.error().in(file.string()));
  auto state = std::make_unique<State>(file);
  state->idleWriter.offer(std::move(*writer));
  return std::unique_ptr<Database>(new Database(std::move(state)));
}

Database::Database(std::unique_ptr<State> state) : state_(std::move(state)) {}
Database::~Database() = default;

Result<> Database::prepare(const std::vector<Schema>& schemas) {
  auto bringUpToDate = [&](Transaction& transaction) -> Result<> {
    for (const auto& schema : schemas) {
      for (auto statement : schema.statements) TRY(transaction.run({statement}));
      if (schema.migrate) TRY(schema.migrate(transaction));
    }
    return {};
  };
  // Nearly every start finds everything in place. A connection that can't write sees that without
  // waiting for those who do.
  Context context;
  auto reader = TRY(state_->reader(context));
  if (transactOn(*reader, "BEGIN", bringUpToDate)) return {};
  return transact(bringUpToDate);
}

Result<> Database::read(const Context& context, const Query& query, const RowHandler& row) const {
  auto reader = TRY(state_->reader(context));
  TRY(reader->run(query, row));
  return {};
}

Result<std::int64_t> Database::run(const Context& context, const Query& query) {
  auto writer = TRY(state_->writer(context));
  return writer->run(query);
}

Result<> Database::transact(const Context& context, const std::function<Result<>(Transaction&)>& work) {
  auto writer = TRY(state_->writer(context));
  return transactOn(*writer, "BEGIN IMMEDIATE", work);
}

Result<> Database::transactOn(Connection& connection, std::string_view begin,
                              const std::function<Result<>(Transaction&)>& work) {
  struct Undo {
    Connection& connection;
    ~Undo() {
      if (!connection.inTransaction()) return;
      connection.obey(nullptr);
      (void)connection.run({"ROLLBACK"});  // fails only when SQLite has undone everything by itself
    }
  } undo{connection};
  TRY(connection.run({begin}));
  Transaction transaction(connection);
  TRY(work(transaction));
  TRY(connection.run({"COMMIT"}));
  return {};
}

Result<std::int64_t> Database::Transaction::run(const Query& query) {
  // After some errors, a full disk for one, SQLite has undone everything: going on would store a part.
  if (!connection_.inTransaction()) return fail("the transaction has been undone");
  return connection_.run(query);
}

Result<> Database::Transaction::read(const Query& query, const RowHandler& row) {
  TRY(connection_.run(query, row));
  return {};
}

std::int64_t Database::Transaction::lastRowID() const { return connection_.lastRowID(); }

Result<> Database::Transaction::addColumn(std::string_view table, std::string_view column,
                                          std::string_view definition) {
  std::optional<std::int64_t> found;
  TRY(read({"SELECT 1 FROM pragma_table_info(?) WHERE name = ?", {table, column}}, into(found, numberOf(0))));
  if (!found) TRY(run({fmt::format("ALTER TABLE {} ADD COLUMN {} {}", table, column, definition)}));
  return {};
}

}  // namespace pelora

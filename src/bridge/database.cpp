#include "bridge/database.h"

#include <atomic>

#include "base/queue.h"
#include "base/text.h"
#include "bridge/database_connection.h"
#include "bridge/logs.h"

namespace pelora {

namespace {

constexpr std::size_t mostIdleReaders = 4;

// Carries out those steps that the file lacks. Each leaves an empty table with its number in the name: as long as
// anything can be read of a damaged file, its names can.
Result<> carryOut(Database::Transaction& transaction, const std::string& name,
                  const std::vector<Database::Step>& steps) {
  std::int64_t done = 0;
  TRY(transaction.read({"SELECT count(*) FROM sqlite_schema WHERE name GLOB ? || '_step_*'", {name}},
                       into(done, numberOf(0))));
  for (auto number = std::size_t(done) + 1; number <= steps.size(); ++number) {
    for (const auto& statement : steps[number - 1]) TRY(transaction.run({statement}));
    TRY(transaction.run({fmt::format("CREATE TABLE {}_step_{} (id)", name, number)}));
  }
  return {};
}

std::string copiesOf(const Database::Schema& schema) { return fmt::format("{}_copies", schema.room); }

}  // namespace

bool Row::isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
std::int64_t Row::number(int column) const { return sqlite3_column_int64(statement_, column); }

SQLValue Row::value(int column) const {
  switch (sqlite3_column_type(statement_, column)) {
    case SQLITE_INTEGER: return number(column);
    case SQLITE_FLOAT: return sqlite3_column_double(statement_, column);
    case SQLITE_TEXT: return view(column);
    case SQLITE_BLOB: return SQLBytes{view(column)};
    default: return nullptr;
  }
}

std::string_view Row::view(int column) const {
  auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement_, column));
  return {bytes, std::size_t(sqlite3_column_bytes(statement_, column))};
}

Time Row::time(int column) const { return Time::parse(view(column)).value_or(Time()); }

std::optional<std::int64_t> Row::maybeNumber(int column) const {
  return isNull(column) ? std::nullopt : std::optional(number(column));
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

  // Lets others write, and waits until what was written with `writer` is safe.
  Result<> finishWrite(Lease writer);

  // A writer for the file that stands there by now, a fresh one in the place of a damaged one.
  Result<std::unique_ptr<Connection>> openWithTables();
  Result<> setUp(Connection& writer);
  Result<> bringUpToDate(Transaction& transaction);
  Result<> rescue(Transaction& fresh);
  Result<> rebuildIndexes(Connection& writer);
  void setAside(ino_t damaged);

  const fs::path file;
  Descriptor otherComputers;               // keeps them out
  ino_t note = 0;                          // its number
  std::atomic<ino_t> current = 0;          // the file in use
  std::atomic<bool> indexDamaged = false;  // in that file
  std::vector<Schema> schemas;             // for whoever has the writer
  Queue<std::unique_ptr<Connection>> idleWriter{1};
  std::mutex mutex;
  std::vector<std::unique_ptr<Connection>> idleReaders;

  // The database for which this thread has the writer: waiting for it again would never end.
  static thread_local const State* writing;
};

thread_local const Database::State* Database::State::writing = nullptr;

Result<Database::State::Lease> Database::State::reader(const Context& context) {
  if (context.ended()) return fail(context.cause());
  // Only a writer can mend anything.
  if (writing != this && (indexDamaged || database_file::identityOf(file) != current)) TRY(writer(context));
  std::unique_ptr<Connection> connection;
  {
    std::lock_guard lock(mutex);
    std::erase_if(idleReaders, [&](const auto& reader) { return reader->file() != current; });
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
  // An encrypted disk that is locked leaves an empty folder, where others could read all that is written. Another
  // process may have begun anew there.
  bool isElsewhere = database_file::identityOf(file) != current && database_file::noteNumber(file) != note;
  if (isElsewhere) return fail("the data folder is gone; its disk may be locked");
  auto connection = idleWriter.pop(context);
  if (!connection) return fail(context.cause());
  if (database_file::identityOf(file) != current) {
    auto fresh = openWithTables();
    if (!fresh) {
      idleWriter.offer(std::move(*connection));
      return fail(fresh.error());
    }
    connection = std::move(*fresh);
  }
  writing = this;
  (*connection)->obey(&context);
  Lease lease(connection->release(), {this});
  TRY(lease->mendLog());
  if (!indexDamaged.exchange(false)) return lease;
  TRY(rebuildIndexes(*lease));
  lease.reset();
  return writer(context);  // the file may be another one now
}

void Database::State::keep(std::unique_ptr<Connection> connection) {
  connection->obey(nullptr);
  if (auto damage = connection->takeDamage(); damage != Connection::Damage::none) {
    damage == Connection::Damage::ofFile ? setAside(connection->file()) : void(indexDamaged = true);
  }
  if (connection->access() == Connection::Access::write) {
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

Result<> Database::State::finishWrite(Lease writer) {
  auto log = writer->unsafeWrites();
  bool replaced = database_file::identityOf(file) != writer->file();
  writer.reset();
  // Another process may have taken over all the others' writes just before this one.
  if (replaced) return fail(errors::damaged, "the database was damaged, and replaced meanwhile");
  return log ? log->wait() : Result<>();
}

Result<std::unique_ptr<Database::Connection>> Database::State::openWithTables() {
  for (int attempt = 1;; ++attempt) {
    TRY(database_file::make(file));
    auto identity = database_file::identityOf(file);
    auto writer = Connection::open(file, Connection::Access::write);
    if (writer && !schemas.empty()) {
      if (auto made = setUp(**writer); !made) writer = fail(made.error());
    }
    if (writer) {
      current = identity;
      return writer;
    }
    bool damaged = writer.error().is(errors::damaged);
    // By another process that found it damaged.
    bool replaced = identity == 0 || database_file::identityOf(file) != identity;
    if (attempt == 3 || (!damaged && !replaced)) return fail(writer.error().in(file.string()));
    if (damaged) TRY(database_file::setAside(file, identity));
  }
}

Result<> Database::State::setUp(Connection& writer) {
  TRY(writer.knowEarlierIndexes());
  // A row may have lost what it refers to, and a table that is made anew takes none along that refer to it.
  TRY(writer.run({"PRAGMA foreign_keys = OFF"}));
  // Zeros over all that a dropped table leaves would take long, and room that a full disk lacks.
  TRY(writer.run({"PRAGMA secure_delete = FAST"}));
  auto done = transactOn(writer, "BEGIN IMMEDIATE", [&](auto& transaction) { return bringUpToDate(transaction); });
  TRY(writer.run({"PRAGMA secure_delete = ON"}));
  TRY(writer.run({"PRAGMA foreign_keys = ON"}));
  return done;
}

Result<> Database::State::bringUpToDate(Transaction& transaction) {
  TRY(rescue(transaction));
  for (const auto& schema : schemas) {
    TRY(carryOut(transaction, std::string(schema.room), schema.steps));
    TRY(carryOut(transaction, copiesOf(schema), schema.copySteps));
    // A later release may have left what this one can't read.
    for (auto copy : schema.copies) TRY(transaction.read({fmt::format("SELECT 1 FROM {} LIMIT 0", copy)}, {}));
  }
  return {};
}

void Database::State::setAside(ino_t damaged) {
  auto aside = database_file::setAside(file, damaged);
  if (!aside) logLine("a damaged database stays in use: " + aside.error().text());
}

// Fills a fresh file with what can still be read of the damaged one whose place it has taken.
Result<> Database::State::rescue(Transaction& fresh) {
  std::int64_t number = 0;  // of that one
  TRY(fresh.read({"PRAGMA user_version"}, into(number, numberOf(0))));
  if (number == 0) return {};
  TRY(fresh.run({"PRAGMA user_version = 0"}));
  auto damaged = Connection::open(database_file::keptName(file, number), Connection::Access::read);
  if (!damaged) return {};
  std::vector<std::string> copies;
  for (const auto& schema : schemas) {
    copies.insert(copies.end(), schema.copies.begin(), schema.copies.end());
    copies.push_back(copiesOf(schema) + "_step_*");
  }
  return (*damaged)->copyAll(fresh, copies);
}

// They hold nothing that the tables don't. Where they aren't all that is damaged, the file is set aside.
Result<> Database::State::rebuildIndexes(Connection& writer) {
  auto isRefilled = [&](std::string_view search) {
    return std::any_of(schemas.begin(), schemas.end(),
                       [&](const Schema& schema) { return text::isOneOf(search, schema.refilled); });
  };
  auto rebuilt = transactOn(writer, "BEGIN IMMEDIATE", [&](Transaction& transaction) -> Result<> {
    std::vector<std::string> searches;
    TRY(transaction.read({R"(SELECT name FROM sqlite_schema
                             WHERE sql LIKE 'CREATE VIRTUAL TABLE %' AND sql NOT LIKE '%fts5vocab%')"},
                         into(searches, textOf(0))));
    for (const auto& search : searches) {
      auto how = isRefilled(search) ? "delete-all" : "rebuild";
      TRY(transaction.run({fmt::format("INSERT INTO {0} ({0}) VALUES ('{1}')", search, how)}));
    }
    TRY(transaction.run({"REINDEX"}));
    std::string found;
    TRY(transaction.read({"PRAGMA quick_check(1)"}, into(found, textOf(0))));
    return found == "ok" ? Result<>() : fail(errors::damaged, "{}", found);
  });
  if (rebuilt) {
    logLine(fmt::format("an index of {} was damaged, and is built anew", file.string()));
    return {};
  }
  const auto& error = rebuilt.error();
  if (!error.is(errors::damaged) && !error.is(errors::exists)) return rebuilt;
  (void)writer.takeDamage();
  setAside(writer.file());
  return {};
}

Result<std::unique_ptr<Database>> Database::open(const fs::path& file) {
  TRY(files::makeFolders(file.parent_path()));
  auto state = std::make_unique<State>(file);
  state->otherComputers = TRY(database_file::keepOtherComputersOut(file));
  state->note = database_file::noteNumber(file);
  state->idleWriter.offer(TRY(state->openWithTables()));
  return std::unique_ptr<Database>(new Database(std::move(state)));
}

Database::Database(std::unique_ptr<State> state) : state_(std::move(state)) {}
Database::~Database() = default;

Result<> Database::prepare(const std::vector<Schema>& schemas) {
  Context context;
  {
    auto writer = TRY(state_->writer(context));
    state_->schemas = schemas;
  }
  // Nearly every start finds everything in place. A connection that can't write sees that without
  // waiting for those who do.
  auto check = [&]() -> Result<> {
    auto reader = TRY(state_->reader(context));
    return transactOn(*reader, "BEGIN", [&](auto& transaction) { return state_->bringUpToDate(transaction); });
  };
  if (check()) return {};
  for (bool mayBeMended = true;; mayBeMended = false) {
    auto writer = TRY(state_->writer(context));
    auto done = state_->setUp(*writer);
    if (done) {
      TRY(state_->finishWrite(std::move(writer)));
      return check();  // an earlier release may have put its own search indexes there since the last step
    }
    if (!mayBeMended || !done.error().is(errors::damaged)) return done;  // mended with the next writer
  }
}

Result<> Database::read(const Context& context, const Query& query, const RowHandler& row) const {
  bool begun = false;
  auto hand = [&](const Row& found) {
    begun = true;
    return !row || row(found);
  };
  auto readOnce = [&]() -> Result<> {
    auto reader = TRY(state_->reader(context));
    TRY(reader->run(query, hand));
    return {};
  };
  auto done = readOnce();
  bool again = !done && done.error().is(errors::damaged) && !begun;  // the damage is mended on the way
  return again ? readOnce() : done;
}

ino_t Database::file() const { return state_->current; }

Result<std::int64_t> Database::run(const Context& context, const Query& query) {
  auto writer = TRY(state_->writer(context));
  auto changed = writer->run(query);
  if (!changed && changed.error().is(errors::damaged)) {  // which is mended with the next writer
    writer.reset();
    writer = TRY(state_->writer(context));
    changed = writer->run(query);
  }
  if (!changed) return changed;
  TRY(state_->finishWrite(std::move(writer)));
  return changed;
}

Result<> Database::transact(const Context& context, const std::function<Result<>(Transaction&)>& work) {
  auto writer = TRY(state_->writer(context));
  TRY(transactOn(*writer, "BEGIN IMMEDIATE", work));
  return state_->finishWrite(std::move(writer));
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
ino_t Database::Transaction::file() const { return connection_.file(); }

}  // namespace pelora

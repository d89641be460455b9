#pragma once

#include <sys/types.h>

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/context.h"
#include "base/files.h"
#include "base/times.h"

struct sqlite3_stmt;

namespace pelora {

namespace errors {
inline constexpr ErrorKind damaged{"damaged"};  // the database file can't be trusted any more
}  // namespace errors

// Looks at the caller's text where it stands, but keeps one that was only made for this.
class SQLText {
 public:
  SQLText(std::string_view text) : seen_(text) {}
  SQLText(const char* text) : seen_(text) {}
  SQLText(const std::string& text) : seen_(text) {}
  SQLText(std::string&& text) : kept_(std::move(text)) {}

  std::string_view view() const { return kept_.empty() ? seen_ : kept_; }

 private:
  std::string_view seen_;
  std::string kept_;
};

// Bytes that are no text.
struct SQLBytes {
  SQLText bytes;
};

// A value for a "?" of a statement. Null comes from nullptr or an empty optional.
struct SQLValue {
  std::variant<std::nullptr_t, std::int64_t, double, SQLText, SQLBytes> value;

  SQLValue(std::nullptr_t) : value(nullptr) {}
  template <std::integral T>
  SQLValue(T number) : value(std::int64_t(number)) {}
  SQLValue(double number) : value(number) {}
  template <std::convertible_to<SQLText> T>
  SQLValue(T&& text) : value(SQLText(std::forward<T>(text))) {}
  SQLValue(SQLBytes bytes) : value(std::move(bytes)) {}
  SQLValue(Time time) : value(SQLText(time.text())) {}
  template <class T>
  SQLValue(const std::optional<T>& maybe) : SQLValue(nullptr) {
    if (maybe) *this = SQLValue(*maybe);
  }
  template <class T>
  SQLValue(std::optional<T>&& maybe) : SQLValue(nullptr) {
    if (maybe) *this = SQLValue(*std::move(maybe));
  }
};

// A statement with its values: {"SELECT name FROM spaces WHERE id = ?", {id}}.
struct Query {
  SQLText text;
  std::vector<SQLValue> values = {};
};

// One row of an answer, valid until the next. Null reads as 0 or an empty text.
class Row {
 public:
  explicit Row(sqlite3_stmt* statement) : statement_(statement) {}

  bool isNull(int column) const;
  std::int64_t number(int column) const;
  SQLValue value(int column) const;  // whatever it is
  std::string text(int column) const { return std::string(view(column)); }
  std::string_view view(int column) const;  // text or bytes, without a copy
  Time time(int column) const;              // unset when the text is none
  std::optional<std::int64_t> maybeNumber(int column) const;

 private:
  sqlite3_stmt* statement_;
};

// Takes the rows one by one, until it returns false.
using RowHandler = std::function<bool(const Row&)>;

// A handler that collects what `make` turns the rows into: all of them in a list, or the first one
// in an optional.
//   std::optional<std::string> body;
//   TRY(database.read(context, {"SELECT body FROM system_prompt_cache WHERE id = 1"}, into(body, textOf(0))));
template <class Target, class Make>
auto into(Target& target, Make make) {
  return [&target, make](const Row& row) {
    if constexpr (requires { target.push_back(make(row)); }) {
      target.push_back(make(row));
      return true;
    } else {
      target = make(row);
      return false;
    }
  };
}
inline auto textOf(int column) {
  return [column](const Row& row) { return row.text(column); };
}
inline auto numberOf(int column) {
  return [column](const Row& row) { return row.number(column); };
}

// The SQLite file that all rooms share, and other processes with them. Any thread may call. Readers
// never wait for a writer; writers take turns, and give up on another process after 10 s. An answered
// write survives a power cut. The context's end stops a statement that runs or waits, and undoes what it
// did. Damage fails no more than the transaction that meets it, or a read that has begun to hand out rows:
// indexes are built anew, and a damaged file is kept under another name, while all go on with a fresh one that
// has taken over what can still be read. Values go in by "?", never as part of the text.
class Database {
 public:
  class Transaction;

  // The statements of one change of a room's tables. Each file gets it once and never again, so nothing that is changed
  // in it later reaches those who have it: that takes a step of its own.
  using Step = std::vector<std::string>;

  // What a room keeps here. The first step may find tables that files without numbers have.
  struct Schema {
    std::string_view room;
    std::vector<Step> steps = {};

    // Tables with copies of what the service has, and views of these, and the steps that make them. They alone are not
    // taken over from a damaged file, as the next synchronisation brings them whole.
    std::vector<std::string_view> copies = {};
    std::vector<Step> copySteps = {};

    // Full-text tables that the room fills again by itself where they were damaged, bit by bit. All others are built
    // anew at once, and whoever writes waits for that.
    std::vector<std::string_view> refilled = {};
  };

  // Makes the file, private to the user, when it is missing.
  static Result<std::unique_ptr<Database>> open(const fs::path& file);
  ~Database();

  // Brings the tables of all rooms up to date, together or not at all. Any number of processes may do so at once.
  // What a later release has done stays.
  Result<> prepare(const std::vector<Schema>& schemas);

  Result<> read(const Context& context, const Query& query, const RowHandler& row) const;

  // Which file is in use. Once it is another one, a damaged file has been replaced, and its copies are gone:
  // whoever does something in several transactions asks before the first, and compares in each.
  ino_t file() const;

  // How many rows it inserted, changed or deleted. A transaction of its own.
  Result<std::int64_t> run(const Context& context, const Query& query);

  // All that `work` does through the transaction holds together or not at all: an error undoes it.
  // Other writers wait meanwhile, so it should neither compute long nor call out.
  Result<> transact(const Context& context, const std::function<Result<>(Transaction&)>& work);

  // For what must be stored whatever happens to the caller.
  Result<std::int64_t> run(const Query& query) { return run(Context(), query); }
  Result<> transact(const std::function<Result<>(Transaction&)>& work) { return transact(Context(), work); }

 private:
  class Connection;
  struct State;
  explicit Database(std::unique_ptr<State> state);
  static Result<> transactOn(Connection& connection, std::string_view begin,
                             const std::function<Result<>(Transaction&)>& work);

  std::unique_ptr<State> state_;
};

class Database::Transaction {
 public:
  Result<std::int64_t> run(const Query& query);
  Result<> read(const Query& query, const RowHandler& row);
  std::int64_t lastRowID() const;
  ino_t file() const;  // the one that this writes to; see Database

 private:
  friend class Database;
  explicit Transaction(Connection& connection) : connection_(connection) {}
  Connection& connection_;
};

}  // namespace pelora

#pragma once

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

namespace pelora {

// A value for a "?" of a statement. Null comes from nullptr or an empty optional.
struct SQLValue {
  std::variant<std::nullptr_t, std::int64_t, double, std::string_view> value;

  SQLValue(std::nullptr_t) : value(nullptr) {}
  template <std::integral T>
  SQLValue(T number) : value(std::int64_t(number)) {}
  SQLValue(double number) : value(number) {}
  SQLValue(std::string_view text) : value(text) {}
  SQLValue(const std::string& text) : value(std::string_view(text)) {}
  SQLValue(const char* text) : value(std::string_view(text)) {}
  template <class T>
  SQLValue(const std::optional<T>& maybe) : value(nullptr) {
    if (maybe) *this = SQLValue(*maybe);
  }
};

// A statement with its values: {"SELECT name FROM spaces WHERE id = ?", {id}}.
struct Query {
  std::string_view text;
  std::vector<SQLValue> values = {};
};

// One row of an answer, valid until the next.
class Row {
 public:
  explicit Row(void* statement) : statement_(statement) {}

  bool isNull(int column) const;
  std::int64_t number(int column) const;
  double real(int column) const;
  std::string text(int column) const;
  std::string_view view(int column) const;  // text or bytes, without a copy
  std::optional<std::int64_t> maybeNumber(int column) const;
  std::optional<std::string> maybeText(int column) const;

 private:
  void* statement_;
};

// The SQLite file that all rooms share, and other processes with them. Any thread may call; readers
// don't wait for a writer. Values go in by "?", never as part of the text.
class Database {
 public:
  // Makes the file, private to the user, when it is missing.
  static Result<std::unique_ptr<Database>> open(const fs::path& file);
  ~Database();

  // Calls `row` for each row until it returns false. The context's end stops a long query.
  Result<> read(const Context& context, const Query& query, const std::function<bool(const Row&)>& row) const;

  // How many rows it changed. A transaction of its own.
  Result<std::int64_t> run(const Query& query);

  // All that `work` does through it holds together or not at all: an error undoes it.
  class Transaction;
  Result<> transact(const std::function<Result<>(Transaction&)>& work);

 private:
  struct State;
  explicit Database(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

class Database::Transaction {
 public:
  Result<std::int64_t> run(const Query& query);
  Result<> read(const Query& query, const std::function<bool(const Row&)>& row);
  std::int64_t lastRowID() const;

 private:
  friend class Database;
  explicit Transaction(void* connection) : connection_(connection) {}
  void* connection_;
};

}  // namespace pelora

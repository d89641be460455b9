#include "base/text.h"
#include "bridge/database_connection.h"

namespace pelora {

Result<> Database::Connection::copyTables(Transaction& fresh, const std::vector<std::string_view>& unwanted) {
  std::vector<std::string> tables;
  // Those of a search index, "pages_data" of "pages", are filled with it.
  constexpr auto all = R"(
      SELECT name FROM sqlite_schema AS one
        WHERE sql LIKE 'CREATE TABLE%' AND name NOT LIKE 'sqlite%' AND name <> 'schema_steps'
          AND NOT EXISTS (SELECT 1 FROM sqlite_schema AS search
                          WHERE search.sql LIKE 'CREATE VIRTUAL %' AND one.name GLOB search.name || '_*'))";
  TRY(fresh.read({all}, into(tables, textOf(0))));
  for (const auto& table : tables) {
    if (!text::isOneOf(table, unwanted)) TRY(copyRows(fresh, table));
  }
  return {};
}

Result<> Database::Connection::copyRows(Transaction& fresh, const std::string& table) {
  std::vector<std::string> known, columns, keys;
  const Query names = {"SELECT '\"' || name || '\"' FROM pragma_table_info(?)", {table}};
  TRY(fresh.read(names, into(known, textOf(0))));
  (void)run(names, into(columns, textOf(0)));
  std::erase_if(columns, [&](const auto& column) { return !text::isOneOf(column, known); });
  if (columns.empty()) return {};
  (void)run({"SELECT '\"' || name || '\" DESC' FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk", {table}},
            into(keys, textOf(0)));
  const auto filled = text::join(columns, ", ");
  const auto places = text::join(std::vector<std::string>(columns.size(), "?"), ", ");
  const auto insert = fmt::format("INSERT OR IGNORE INTO \"{}\" ({}) VALUES ({})", table, filled, places);
  Result<> stored;
  auto store = [&](const Row& row) {
    std::vector<SQLValue> values;
    for (int column = 0; column < int(columns.size()); ++column) values.push_back(row.value(column));
    auto done = fresh.run({insert, std::move(values)});
    if (!done) stored = fail(done.error());
    return done.has_value();
  };
  // Up to the damage, from both ends. A table without rowid lies in the order of its key.
  for (const auto& order : {std::string(), std::string("ORDER BY rowid DESC"), "ORDER BY " + text::join(keys, ", ")}) {
    auto read = run({fmt::format("SELECT {} FROM \"{}\" {}", filled, table, order)}, store);
    if (read || !stored) break;
  }
  return stored;
}

}  // namespace pelora

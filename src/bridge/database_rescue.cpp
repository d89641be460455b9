/*
 * Carries what a damaged database still yields into a fresh one: this connection reads, and the
 * given transaction writes. Everything in the schema is made first, then the tables are filled one
 * by one. An error while reading only ends that pass, but one while writing is returned.
 */
#include "base/json.h"
#include "base/text.h"
#include "bridge/database_connection.h"

namespace pelora {

Result<> Database::Connection::copyAll(Transaction& fresh, const std::vector<std::string>& unwanted) {
  // Patterns are matched with tbl_name, which for an index or trigger is its table, so these drop
  // out together with it.
  std::vector<std::pair<std::string, std::string>> parts;
  // Indexes, triggers and views, too. The tables of a search index, "pages_data" of "pages", are made with it.
  constexpr auto all = R"(
      SELECT name, sql FROM sqlite_schema AS one
        WHERE sql NOT NULL AND name NOT LIKE 'sqlite%'
          AND NOT EXISTS (SELECT 1 FROM json_each(?) WHERE one.tbl_name GLOB value)
          AND NOT EXISTS (SELECT 1 FROM sqlite_schema AS search
                          WHERE search.sql LIKE 'CREATE VIRTUAL %' AND one.name GLOB search.name || '_*')
        ORDER BY rowid)";
  (void)run({all, {json::encode(unwanted)}},
            into(parts, [](const Row& row) { return std::pair(row.text(0), row.text(1)); }));
  for (const auto& [name, statement] : parts) TRY(fresh.run({statement}));
  for (const auto& [name, statement] : parts) {
    // Virtual tables begin with "CREATE VIRTUAL TABLE", so they are made but not filled here.
    if (statement.starts_with("CREATE TABLE")) TRY(copyRows(fresh, name));
  }
  return {};
}

Result<> Database::Connection::copyRows(Transaction& fresh, const std::string& table) {
  std::vector<std::string> columns, keys;
  (void)run({"SELECT '\"' || name || '\"' FROM pragma_table_info(?)", {table}}, into(columns, textOf(0)));
  (void)run({"SELECT '\"' || name || '\" DESC' FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk", {table}},
            into(keys, textOf(0)));
  const auto names = text::join(columns, ", ");
  const auto places = text::join(std::vector<std::string>(columns.size(), "?"), ", ");
  // Passes from both ends may meet the same row: its key then exists already, and it is skipped.
  const auto insert = fmt::format("INSERT OR IGNORE INTO \"{}\" ({}) VALUES ({})", table, names, places);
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
    // If keys run from 1 to 100 and 60 can't be read, the first pass brings 1 to 59 and the second
    // 100 down to 61. Without a rowid the second fails at once, and the third goes down by key. A
    // failed insert stops the read early, which run() takes for success, so stored alone tells of
    // it.
    auto read = run({fmt::format("SELECT {} FROM \"{}\" {}", names, table, order)}, store);
    if (read || !stored) break;
  }
  return stored;
}

}  // namespace pelora

#include "markup/wide_tables.h"

#include "base/text.h"
#include "markup/markdown_reader.h"

namespace pelora::markup {

namespace {

struct Table {
  std::size_t columns = 0, rows = 0;  // without its head
  std::size_t rule = 0;               // the line below its head; 0 while unknown
};

class TableFinder {
 public:
  explicit TableFinder(std::string_view source) : seen_(source.data()) {}

  std::vector<Table> tables;

  void enterBlock(MD_BLOCKTYPE type, void* detail) {
    if (type == MD_BLOCK_TR) ++row_;
    if (type != MD_BLOCK_TABLE) return;
    const auto& table = *static_cast<MD_BLOCK_TABLE_DETAIL*>(detail);
    tables.push_back({.columns = table.col_count, .rows = table.body_row_count});
    row_ = 0;
    inTable_ = true;
  }
  void leaveBlock(MD_BLOCKTYPE type) { inTable_ = inTable_ && type != MD_BLOCK_TABLE; }
  void enterSpan(MD_SPANTYPE, void*) {}
  void leaveSpan(MD_SPANTYPE) {}

  // The parser tells no lines, but its texts stand in the source. Each row is a line.
  void text(MD_TEXTTYPE type, std::string_view text) {
    if (!inTable_ || tables.back().rule > 0 || type == MD_TEXT_NULLCHAR) return;
    line_ += std::size_t(std::count(seen_, text.data(), '\n'));
    seen_ = text.data();
    tables.back().rule = row_ == 1 ? line_ + 1 : line_ + 1 - row_;
  }

 private:
  const char* seen_;
  std::size_t line_ = 0, row_ = 0;  // of the table, from 1 on
  bool inTable_ = false;
};

// At most: those in code and links count too.
std::size_t cellsIn(std::string_view row) {
  row.remove_prefix(std::min(row.find_first_not_of("> \t"), row.size()));
  row = text::trim(row);
  std::size_t bars = 0;
  bool endsWithBar = false;
  for (std::size_t i = 0; i < row.size(); ++i) {
    endsWithBar = row[i] == '|';
    if (row[i] == '\\') ++i;
    bars += endsWithBar;
  }
  return bars + 1 - row.starts_with('|') - endsWithBar;
}

void widen(std::string& rule, std::size_t cells) {
  rule.resize(rule.find_last_not_of(" \t\r") + 1);
  if (!rule.ends_with('|')) rule += '|';
  for (; cells > 0; --cells) rule += "---|";
}

}  // namespace

WideTables withWideTables(std::string_view markdown) {
  TableFinder finder(markdown);
  if (markdown.find('|') != markdown.npos) readMarkdown(markdown, finder);
  if (finder.tables.empty()) return {std::string(markdown), {}};
  WideTables wide;
  std::vector<std::string> lines;
  for (auto line : text::split(markdown, "\n")) lines.emplace_back(line);
  for (const auto& [columns, rows, rule] : finder.tables) {
    wide.columns.push_back(columns);
    // Unknown in a table without a text, and wrong where "\r" alone ends lines.
    bool isKnown = rule > 0 && rule < lines.size() && rows < lines.size() - rule &&
                   lines[rule].find_first_not_of("> \t\r|:-") == std::string::npos;
    if (!isKnown) continue;
    auto widest = columns;
    for (auto row = rule + 1; row <= rule + rows; ++row) widest = std::max(widest, cellsIn(lines[row]));
    if (widest > columns) widen(lines[rule], widest - columns);
  }
  wide.markdown = text::join(lines, "\n");
  return wide;
}

}  // namespace pelora::markup

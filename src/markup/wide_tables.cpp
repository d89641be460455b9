#include "markup/wide_tables.h"

#include <re2/re2.h>

#include "base/text.h"

namespace pelora::markup {

namespace {

using re2::RE2;

std::size_t cellsIn(std::string_view row) {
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

void widen(std::string& line, std::size_t cells, std::string_view cell) {
  std::string end = line.ends_with('\r') ? "\r" : "";
  line.resize(line.find_last_not_of(" \t\r") + 1);
  if (!line.ends_with('|')) line += " |";
  for (; cells > 0; --cells) line += cell;
  line += end;
}

}  // namespace

std::string withWideTables(std::string_view markdown) {
  static const RE2 rule(R"([ >]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?\s*)"),
      fence(R"([ >]*(`{3,}|~{3,}).*)");
  if (markdown.find('|') == markdown.npos) return std::string(markdown);
  std::vector<std::string> lines;
  for (auto line : text::split(markdown, "\n")) lines.emplace_back(line);
  std::string open, marks;  // of the code that a line stands in
  for (std::size_t i = 0; i < lines.size(); ++i) {
    if (RE2::FullMatch(lines[i], fence, &marks) && (open.empty() || marks.starts_with(open))) {
      open = open.empty() ? marks : "";
    }
    bool isTable = open.empty() && i > 0 && lines[i].find('|') != std::string::npos && RE2::FullMatch(lines[i], rule) &&
                   cellsIn(lines[i]) == cellsIn(lines[i - 1]);
    if (!isTable) continue;
    auto cells = cellsIn(lines[i]), widest = cells;
    for (auto row = i + 1; row < lines.size() && !text::isBlank(lines[row]); ++row) {
      widest = std::max(widest, cellsIn(lines[row]));
    }
    if (widest == cells) continue;
    widen(lines[i - 1], widest - cells, " |");
    widen(lines[i], widest - cells, "---|");
  }
  return text::join(lines, "\n");
}

}  // namespace pelora::markup

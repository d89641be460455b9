#include "markup/merged_cells.h"

#include <span>

#include "base/text.h"
#include "markup/editor_to_markdown.h"
#include "markup/table_grid.h"

namespace pelora::markup {

namespace {

const EditorNode covered{.type = "tableCell", .attrs = {{"colspan", 0}}};
constexpr const char* mergedCell = "mergedCellId";  // the same for a cell and those that it covers
const EditorNode emptyCell{.type = "tableCell", .content = {{.type = "paragraph"}}};

int numberOf(const EditorNode& cell) { return numberAt(cell.attrs, mergedCell, 0); }

// How many of the cells the first one reaches over: to the last that it covers, and empty ones that were added behind.
std::ptrdiff_t lengthOf(const Nodes& cells) {
  auto isSame = [&](auto& cell) { return numberOf(cell) == numberOf(cells[0]); };
  auto isAdded = [](auto cell) {
    cell.type = emptyCell.type;
    return json::encode(cell) == json::encode(emptyCell);
  };
  const auto end = std::find_if(cells.rbegin(), cells.rend(), isSame).base();
  return std::find_if_not(end, end - cells.begin() > 1 ? cells.end() : end, isAdded) - cells.begin();
}

// The merged cell that begins where this one stands. None when it's only covered, by one that stands elsewhere: a new
// row has come of one that went.
std::optional<EditorNode> beginningAt(const EditorNode& cell, std::size_t column, const Nodes& before) {
  if (!isCovered(cell)) return cell;
  auto isReached = [&](auto& row) {
    return column < row.content.size() && numberOf(row.content[column]) == numberOf(cell);
  };
  const auto first = std::find_if(before.begin(), before.end(), isReached);
  bool isThere = first != before.end() && !isCovered(first->content[column]);
  return isThere ? std::optional(first->content[column]) : std::nullopt;
}

// Lets a merged cell reach from the first of the rows as far as it does now. False when other words stand there.
bool cover(std::span<EditorNode> rows, std::size_t left, EditorNode& cell) {
  Nodes below;
  for (auto row = rows.begin(); row != rows.end() && left < row->content.size(); ++row)
    below.push_back(row->content[left]);
  const auto& first = rows[0].content;
  const auto height = lengthOf(below), width = lengthOf({first.begin() + std::ptrdiff_t(left), first.end()});
  const auto shown = editorToMarkdown(cell);
  for (auto& row : rows.first(std::size_t(height))) {
    for (auto i = left; i < std::min(left + std::size_t(width), row.content.size()); ++i) {
      auto text = editorToMarkdown(row.content[i]);
      if (!text::isBlank(text) && text != shown) return false;
      row.content[i] = covered;
    }
  }
  for (auto [name, length] : {std::pair("rowspan", height), {"colspan", width}}) {
    if (length != numberAt(cell.attrs, name, 1)) cell.attrs[name] = length;
  }
  cell.attrs.erase(mergedCell);
  return true;
}

}  // namespace

bool isCovered(const EditorNode& cell) { return numberAt(cell.attrs, "colspan", 1) == 0; }

Nodes withCovered(Nodes rows) {
  TableGrid<EditorNode> grid(covered);
  int number = 0;
  for (const auto& row : rows) {
    grid.beginRow();
    for (auto cell : row.content) {
      auto under = covered;
      const auto width = numberAt(cell.attrs, "colspan", 1), height = numberAt(cell.attrs, "rowspan", 1);
      under.type = cell.type;
      if (width > 1 || height > 1) cell.attrs[mergedCell] = under.attrs[mergedCell] = ++number;
      grid.add(std::move(cell), width, height, under);
    }
  }
  auto cells = grid.take();
  if (cells.size() < rows.size()) {  // the grid has no rows without cells
    std::erase_if(rows, [](auto& row) { return row.content.empty(); });
    return withCovered(std::move(rows));
  }
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i].content = std::move(cells[i]);
  return rows;
}

std::optional<Nodes> withoutCovered(Nodes rows, const Nodes& before) {
  for (auto top = rows.begin(); top != rows.end(); ++top) {
    for (std::size_t left = 0; left < top->content.size(); ++left) {
      if (numberOf(top->content[left]) == 0) continue;
      auto cell = beginningAt(top->content[left], left, before);
      if (cell && !cover({top, rows.end()}, left, *cell)) return {};
      top->content[left] = cell.value_or(emptyCell);
    }
  }
  for (auto& row : rows) std::erase_if(row.content, [](auto& cell) { return cell.attrs == covered.attrs; });
  return rows;
}

}  // namespace pelora::markup

#include "markup/merged_cells.h"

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
      const auto number = numberOf(top->content[left]);
      if (number == 0) continue;
      auto isReached = [&](auto& row) { return left < row.content.size() && numberOf(row.content[left]) == number; };
      auto cell = top->content[left];
      if (isCovered(cell)) {
        const auto first = std::find_if(before.begin(), before.end(), isReached);
        if (first == before.end() || isCovered(first->content[left])) {  // a new row has come of one that went
          top->content[left] = emptyCell;
          continue;
        }
        cell = first->content[left];
      }
      Nodes below;
      for (auto row = top; row != rows.end() && left < row->content.size(); ++row) below.push_back(row->content[left]);
      const auto height = lengthOf(below),
                 width = lengthOf({top->content.begin() + std::ptrdiff_t(left), top->content.end()});
      const auto shown = editorToMarkdown(cell);
      for (auto row = top; row != top + height; ++row) {
        for (auto i = left; i < std::min(left + std::size_t(width), row->content.size()); ++i) {
          auto text = editorToMarkdown(row->content[i]);
          if (!text::isBlank(text) && text != shown) return {};
          row->content[i] = covered;
        }
      }
      for (auto [name, length] : {std::pair("rowspan", height), {"colspan", width}}) {
        if (length != numberAt(cell.attrs, name, 1)) cell.attrs[name] = length;
      }
      cell.attrs.erase(mergedCell);
      top->content[left] = std::move(cell);
    }
  }
  for (auto& row : rows) std::erase_if(row.content, [](auto& cell) { return cell.attrs == covered.attrs; });
  return rows;
}

}  // namespace pelora::markup

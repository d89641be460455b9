#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace pelora::markup {

// Puts the cells of a table, which may span several rows and columns, into rows and columns. Where one reaches into
// others, these are as it was added with. Short rows are filled with `missing` ones.
template <class Cell>
class TableGrid {
 public:
  explicit TableGrid(Cell missing = {}) : missing_(std::move(missing)) {}

  void beginRow() {
    endRow();
    rows_.emplace_back();
  }

  void add(Cell cell, int columns, int rows, const Cell& covered = {}) {
    constexpr int widest = 50;  // cells beyond span nothing: a few bytes could ask for millions
    auto& row = rows_.back();
    while (row.size() < below_.size() && below_[row.size()].rows > 0) cover(row);
    for (int i = 0; i < std::clamp(columns, 1, widest); ++i) {
      if (row.size() < std::size_t(widest)) {
        below_.resize(std::max(below_.size(), row.size() + 1));
        below_[row.size()] = {std::max(rows, 1) - 1, covered};
      }
      row.push_back(i == 0 ? std::move(cell) : covered);
    }
  }

  // The rows that have cells. The grid is empty then.
  std::vector<std::vector<Cell>> take() {
    endRow();
    below_.clear();
    return std::exchange(rows_, {});
  }

 private:
  void endRow() {
    if (rows_.empty()) return;
    auto& row = rows_.back();
    bool hasCells = !row.empty() || std::any_of(below_.begin(), below_.end(), [](auto& cell) { return cell.rows > 0; });
    if (!hasCells) return rows_.pop_back();
    while (row.size() < below_.size()) cover(row);
  }

  void cover(std::vector<Cell>& row) {
    auto& [rows, covered] = below_[row.size()];
    row.push_back(rows > 0 ? covered : missing_);
    rows = std::max(rows - 1, 0);
  }

  struct Below {
    int rows = 0;  // that the last cell of a column still reaches into
    Cell covered = {};
  };

  const Cell missing_;
  std::vector<std::vector<Cell>> rows_;
  std::vector<Below> below_;
};

}  // namespace pelora::markup

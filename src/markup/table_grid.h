#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace pelora::markup {

// Puts the cells of a table, which may span several rows and columns, into rows and columns. Where one reaches into
// others, these are `covered`.
template <class Cell>
class TableGrid {
 public:
  explicit TableGrid(Cell covered = {}) : covered_(std::move(covered)) {}

  void beginRow() {
    endRow();
    rows_.emplace_back();
  }

  void add(Cell cell, int columns, int rows) {
    constexpr int widest = 50;  // cells beyond span nothing: a few bytes could ask for millions
    auto& row = rows_.back();
    while (row.size() < below_.size() && below_[row.size()] > 0) cover(row);
    for (int i = 0; i < std::clamp(columns, 1, widest); ++i) {
      if (row.size() < std::size_t(widest)) {
        below_.resize(std::max(below_.size(), row.size() + 1));
        below_[row.size()] = std::max(rows, 1) - 1;
      }
      row.push_back(i == 0 ? std::move(cell) : covered_);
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
    bool hasCells = !row.empty() || std::any_of(below_.begin(), below_.end(), [](int rows) { return rows > 0; });
    if (!hasCells) return rows_.pop_back();
    while (row.size() < below_.size()) cover(row);
  }

  void cover(std::vector<Cell>& row) {
    auto& rows = below_[row.size()];
    rows = std::max(rows - 1, 0);
    row.push_back(covered_);
  }

  const Cell covered_;
  std::vector<std::vector<Cell>> rows_;
  std::vector<int> below_;  // for each column, how many rows its last cell still reaches into
};

}  // namespace pelora::markup

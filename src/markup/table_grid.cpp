#include "markup/table_grid.h"

#include <algorithm>
#include <utility>

namespace pelora::markup {

void TableGrid::add(std::string cell, int columns, int rows) {
  constexpr int widest = 50;  // cells beyond span nothing: a few bytes could ask for millions
  auto& row = rows_.back();
  while (row.size() < below_.size() && below_[row.size()] > 0) {
    --below_[row.size()];
    row.emplace_back();
  }
  for (int i = 0; i < std::clamp(columns, 1, widest); ++i) {
    if (row.size() < std::size_t(widest)) {
      below_.resize(std::max(below_.size(), row.size() + 1));
      below_[row.size()] = std::max(rows, 1) - 1;
    }
    row.push_back(i == 0 ? std::move(cell) : std::string());
  }
}

std::vector<std::vector<std::string>> TableGrid::take() {
  std::erase_if(rows_, [](auto& row) { return row.empty(); });
  below_.clear();
  return std::exchange(rows_, {});
}

}  // namespace pelora::markup

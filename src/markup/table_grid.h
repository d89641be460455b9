#pragma once

#include <string>
#include <vector>

namespace pelora::markup {

// Puts the cells of a table, which may span several rows and columns, into rows of equal columns.
class TableGrid {
 public:
  void beginRow() { rows_.emplace_back(); }
  void add(std::string cell, int columns, int rows);

  // The rows that have cells. The grid is empty then.
  std::vector<std::vector<std::string>> take();

 private:
  std::vector<std::vector<std::string>> rows_;
  std::vector<int> below_;  // for each column, how many rows its last cell still reaches into
};

}  // namespace pelora::markup

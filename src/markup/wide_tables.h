#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::markup {

// Markdown drops the cells of a row for which the rule below a table's head has none. Here these have enough, and
// perhaps some too many: `columns` tells how many each table had.
struct WideTables {
  std::string markdown;
  std::vector<std::size_t> columns;
};
WideTables withWideTables(std::string_view markdown);

}  // namespace pelora::markup

#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// Markdown drops the cells of a row for which a table's head has none. Gives heads that are too short empty ones.
std::string withWideTables(std::string_view markdown);

}  // namespace pelora::markup

#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// A Markdown text whose bold words are bold, and whose lines end where they were meant to.
std::string mendLines(std::string_view markdown);

}  // namespace pelora::markup

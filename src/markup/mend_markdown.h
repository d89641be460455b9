#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// What a language model has written, so that readers take it as it was meant: "**Note: **text" is bold, "~5 (~6)" isn't
// struck out, "[^1]: Ibid." isn't the address of a link, lines are lines, and a table is one also right below a text.
// Code stays as it is.
std::string mendMarkdown(std::string_view markdown);

}  // namespace pelora::markup

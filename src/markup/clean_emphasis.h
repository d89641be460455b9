#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// Markdown in which the "**" that language models put wrongly are mended, as in "**Note: **text", or
// taken away where nothing can be made of them. Code stays as it is.
std::string cleanEmphasis(std::string_view markdown);

}  // namespace pelora::markup

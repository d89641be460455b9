#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// Markdown as the JSON of an editor document. A table becomes a paragraph for each row, an image a
// link with its description. What a language model has written goes through cleanEmphasis() first.
std::string markdownToEditor(std::string_view markdown);

}  // namespace pelora::markup

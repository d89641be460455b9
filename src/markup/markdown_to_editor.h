#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// Markdown as the JSON of an editor document. What a language model has written goes through
// mendMarkdown() first. `replaced` is the document that this one takes the place of, if any: editors
// differ in where they keep images.
std::string markdownToEditor(std::string_view markdown, std::string_view replaced = {});

}  // namespace pelora::markup

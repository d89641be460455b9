#pragma once

#include <optional>
#include <string>

namespace pelora::markup {

struct EditorNode;
struct EditorStyle;

// What would be gone from a document in this style that somebody reads as Markdown and writes back, in a few words
// for people: "2 mentions and a coloured text". Ids and what an editor writes by default don't count.
std::optional<std::string> lostInMarkdown(const EditorNode& document, const EditorStyle& style);

}  // namespace pelora::markup

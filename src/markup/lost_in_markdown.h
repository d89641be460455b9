#pragma once

#include <optional>
#include <string>

namespace pelora::markup {

struct EditorNode;
struct EditorStyle;

// What a document says and the other doesn't, in a few words for people: "2 mentions and a coloured text". Nothing when
// they say the same. Spacing, ids and what an editor writes by default don't count.
std::optional<std::string> lostBetween(const EditorNode& document, const EditorNode& other);

// What would be gone from a document in this style that somebody reads as Markdown and writes back.
std::optional<std::string> lostInMarkdown(const EditorNode& document, const EditorStyle& style);

}  // namespace pelora::markup

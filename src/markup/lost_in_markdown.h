#pragma once

namespace pelora::markup {

struct EditorNode;
struct EditorStyle;

// Whether a block of a document in this style has more than comes back when somebody reads it as Markdown and writes
// that: colours, alignments, merged cells. Ids and what an editor writes by default don't count.
bool losesInMarkdown(const EditorNode& block, const EditorStyle& style);

}  // namespace pelora::markup

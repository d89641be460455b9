#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::markup {

struct EditorNode;

// An editor document as Markdown, for those who read or change it outside the editor. A body that is
// no such document is taken as it is.
std::string editorToMarkdown(std::string_view body);
std::string editorToMarkdown(const EditorNode& document);

// What each block is in the Markdown of the document that they make up. There blank lines stand between them.
std::vector<std::string> blocksToMarkdown(const std::vector<const EditorNode*>& blocks);

}  // namespace pelora::markup

#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

struct EditorNode;

// An editor document as Markdown, for those who read or change it outside the editor. A body that is
// no such document is taken as it is.
std::string editorToMarkdown(std::string_view body);
std::string editorToMarkdown(const EditorNode& document);

}  // namespace pelora::markup

#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

struct EditorNode;
struct EditorStyle;

// Markdown as the JSON of an editor document. What a language model has written goes through mendMarkdown() first.
std::string markdownToEditor(std::string_view markdown);

// The same as a tree, in the style of a document whose place it takes.
EditorNode toEditorDocument(std::string_view markdown, const EditorStyle& style);

}  // namespace pelora::markup

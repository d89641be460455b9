#pragma once

#include <string_view>

#include "markup/editor_document.h"

namespace pelora::markup {

using Nodes = std::vector<EditorNode>;

// Nodes of one kind can take each other's place, as a heading that of a paragraph.
std::string_view kindOf(const EditorNode& node);
bool isLine(const EditorNode& node);

// Whether Markdown has a form for a block. Of any other one it tells only what stands in it: words, or the blocks in a
// box. In a cell of a table it has a form for nothing but lines.
bool hasForm(const EditorNode& block, bool inCell = false);
bool isBox(const EditorNode& node, bool inCell = false);

// Whether what was `seen` of a node in Markdown is still of its kind.
bool returns(const EditorNode& before, const EditorNode& seen);

}  // namespace pelora::markup

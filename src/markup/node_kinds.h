#pragma once

#include <string_view>

#include "markup/editor_document.h"

namespace pelora::markup {

using Nodes = std::vector<EditorNode>;

// Nodes of one kind can take each other's place.
std::string_view kindOf(const EditorNode& node);
bool isLine(const EditorNode& node);

// Markdown tells only what stands in a block that it has no form for, be it a line or a box of other blocks. In a cell
// it has but lines.
bool hasForm(const EditorNode& block, bool inCell = false);
bool isBox(const EditorNode& node, bool inCell = false);

// Whether a node comes back from Markdown as what it is.
bool returns(const EditorNode& before, const EditorNode& seen);

}  // namespace pelora::markup

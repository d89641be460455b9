#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "markup/editor_document.h"

namespace pelora::markup {

// A page whose Markdown somebody has changed.
struct ChangedPage {
  std::vector<EditorNode> blocks;
  std::vector<std::optional<EditorNode>> kept;  // what stands there for each block of before; none where that changed
};

// Readers may see something else in a text than its author did, so blocks that came back as they were told aren't read.
ChangedPage readChangedPage(const std::vector<const EditorNode*>& before, std::string_view markdown,
                            const EditorStyle& style);

}  // namespace pelora::markup

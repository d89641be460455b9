#pragma once

#include "markup/node_kinds.h"

namespace pelora::markup {

// What has become of the blocks of a page, or of the parts of one of them.
struct Sources {
  std::vector<std::optional<std::size_t>> of;  // the place in which each written one was; none: it is new
  std::vector<std::size_t> scattered;          // places of those that are gone, though their words stand elsewhere now
};

// In `before`, null stands for what Markdown doesn't show. A written list that has lost its first item gets its number
// back.
Sources findSources(const std::vector<const EditorNode*>& before, Nodes& written);

}  // namespace pelora::markup

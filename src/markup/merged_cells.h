#pragma once

#include "markup/node_kinds.h"

namespace pelora::markup {

// The rows of a table with as many cells as Markdown shows: with a covered one wherever a merged cell reaches.
Nodes withCovered(Nodes rows);
bool isCovered(const EditorNode& cell);

// The other way, once the rows with covered cells, which are `before`, have been changed. A merged cell reaches to the
// last that it covers, also over those that were added between, and over empty ones that were added right behind. One
// whose row or column has gone stands in the next. Nothing when other words would be covered.
std::optional<Nodes> withoutCovered(Nodes rows, const Nodes& before);

}  // namespace pelora::markup

#pragma once

#include "markup/node_kinds.h"

namespace pelora::markup {

// The rows of a table with a covered cell wherever one reaches that begins elsewhere, as Markdown has one there.
Nodes withCovered(Nodes rows);
bool isCovered(const EditorNode& cell);

// The other way, for rows that were changed since, from those of `before`. A merged cell reaches to the last that it
// covers, also over those that were added between, and over empty ones that were added right behind. One whose row or
// column has gone stands in the next. Nothing when other words would be covered.
std::optional<Nodes> withoutCovered(Nodes rows, const Nodes& before);

}  // namespace pelora::markup

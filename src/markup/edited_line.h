#pragma once

#include "markup/node_kinds.h"

namespace pelora::markup {

// The line that people have, without what was removed from the `seen` one, and with what was added. Nothing when it
// isn't clear where that is.
std::optional<Nodes> editLine(const Nodes& before, const Nodes& seen, const Nodes& written);

// `written` with what `before` has beyond `seen`, in whose place it was written.
EditorNode withRest(const EditorNode& before, const EditorNode& seen, EditorNode written);

}  // namespace pelora::markup

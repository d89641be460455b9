#pragma once

#include "base/files.h"

namespace pelora::files {

// Copies a file that is complete. One that somebody still copies, downloads or records is refused: a part of it would
// pass for the whole. Whoever writes it never rests for longer than `longestRest`.
Result<> copyWhole(const Context& context, const fs::path& source, Draft& copy, Duration longestRest = 5s);

}  // namespace pelora::files

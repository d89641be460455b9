#pragma once

#include <string_view>

namespace pelora {

// Writes a line. Standard error is mostly a pipe or a socket, and nobody may be reading at the other end: then the line
// is dropped after a moment, and the next one that gets through says how many are missing. Any thread may call.
void writeToStandardError(std::string_view line);

}  // namespace pelora

#pragma once

#include <string_view>

namespace pelora {

// Writes a line to standard error. It ends in a pipe or a socket as a rule, and nobody may be reading at
// the other end: the line is given up after a moment then, and the next one that gets through tells how many
// were. Any thread may call.
void tell(std::string_view line);

}  // namespace pelora

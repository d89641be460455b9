#pragma once

#include <string>
#include <string_view>

namespace pelora::agents {

// What a terminal shows in the end: no colours, and nothing that was written over, such as earlier progress.
std::string shownInTerminal(std::string_view printed);

}  // namespace pelora::agents

#pragma once

#include <string_view>

namespace pelora::agents {

// Ends at once all processes that were started with this variable: "NAME=value". Agents put their commands into
// sessions of their own, where the end of the agent doesn't reach them.
void endProcessesWith(std::string_view variable);

}  // namespace pelora::agents

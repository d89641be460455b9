#pragma once

#include <optional>
#include <string>
#include <vector>

namespace pelora::shell {

// Answers a command line that wants no window: for help, for the version, or with an option that there
// isn't. Gives the exit status then. `arguments` begin with the program.
std::optional<int> answerCommandLine(const std::vector<std::string>& arguments);

}  // namespace pelora::shell

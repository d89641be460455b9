#pragma once

#include <string>
#include <vector>

#include "base/process.h"

namespace pelora {

// The program of the user's login shell.
std::string userShell();

// The variables that it has after each of these commands, one after the other. It runs the user's start-up files, and
// those may hang, print or ask. Some have Node.js set up only by its first call, as that takes long.
Result<std::vector<Variables>> variablesOfShell(const Context& context,
                                                const std::vector<std::string>& commands = {"node --version"});

}  // namespace pelora

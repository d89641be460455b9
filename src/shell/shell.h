#pragma once

#include <string>
#include <vector>

#include "platform/platform.h"
#include "shell/settings.h"

namespace pelora::shell {

// The desktop program from its start to its end: shows the main window, keeps the bridge running, and
// gives the exit status. `arguments` begin with the program.
int runDesktop(platform::Platform& platform, const ShellSettings& settings, const std::vector<std::string>& arguments);

}  // namespace pelora::shell

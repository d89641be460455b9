#pragma once

#include <string>

#include "base/result.h"

// Command-line tools that come with the desktop application, such as `rg`.
namespace pelora {

// Puts the folder that `PELORA_TOOLS_DIR` names in front of this process's search path. Only before
// the first thread starts.
Result<> configureBundledTools();

// A search path ("a:b") with that folder in front.
std::string behindBundledTools(const std::string& path);

// A path of Windows as programs within a Linux subsystem know it: "C:\work" is "/mnt/c/work". Others stay as they are.
std::string pathInWSL(const std::string& path);

// A piece of shell text that does the same within a Linux subsystem, for the folder that
// `PELORA_WSL_TOOLS_DIR` names. Empty when there is none.
std::string wslToolsShellPrefix();

}  // namespace pelora

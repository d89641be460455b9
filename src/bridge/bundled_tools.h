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

}  // namespace pelora

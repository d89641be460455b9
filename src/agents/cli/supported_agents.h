#pragma once

#include <string_view>

#include "base/files.h"
#include "bridge/configuration.h"

// The agents with which people chat, or work by hand in a terminal.
namespace pelora::agents {

// Fails for any other, told by its name in lower case.
Result<> checkSupportedCLI(std::string_view cli);

// Where terminals open that belong to no conversation.
Result<fs::path> chatCLIWorkspace(const Config& config);

}  // namespace pelora::agents

#pragma once

#include "base/context.h"
#include "base/files.h"

namespace pelora::agents {

// The Claude program that the desktop application ships packed beside the helper script, unpacked into the user's
// cache and checked. Empty when none is shipped.
Result<fs::path> materializeManagedClaudeCLI(const Context& context, const fs::path& helper);

}  // namespace pelora::agents

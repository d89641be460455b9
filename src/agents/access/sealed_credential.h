#pragma once

#include <string>
#include <string_view>

#include "bridge/bridge.h"

namespace pelora::agents {

// A key or sign-in that was sealed for this device; to be wiped by whoever gets it. `name` is what errors call it, such
// as "the selected opencode credential". They never tell why it doesn't open; that is logged behind `log`, if given.
Result<std::string> openCredential(Bridge& bridge, std::string_view sealed, std::string_view name,
                                   std::string_view log = {});

}  // namespace pelora::agents

#pragma once

#include <cstdint>

#include "base/result.h"

namespace pelora {

// A port of 127.0.0.1 on which nothing listens, for a server that can't choose one itself. It isn't
// reserved: start the server at once.
Result<std::uint16_t> freeLoopbackPort();

}  // namespace pelora

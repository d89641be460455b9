#pragma once

#include "base/names.h"

namespace pelora {

// Of what the service and a bridge say to each other.
inline constexpr int bridgeProtocolVersion = 2;

enum class RuntimeProfile { desktop, hosted };
constexpr auto namesOf(RuntimeProfile) { return names("desktop", "hosted"); }

}  // namespace pelora

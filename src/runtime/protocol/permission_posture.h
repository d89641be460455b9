#pragma once

#include "base/names.h"

namespace pelora {

// What an agent may do unasked, from the least to the most.
enum class PermissionPosture { ask, acceptEdits, automatic, outward };
constexpr auto namesOf(PermissionPosture) { return names("ask", "auto-accept-edits", "auto", "auto-outward"); }

}  // namespace pelora

#pragma once

#include "base/context.h"

namespace pelora::fakes {

// Long enough for whatever a test waits for, on any machine. It only ends a test that would hang.
inline Context patience() { return Context().within(5min); }

}  // namespace pelora::fakes

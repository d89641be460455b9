#pragma once

#include <sys/fsuid.h>
#include <unistd.h>

namespace pelora::fakes {

constexpr uid_t nobody = 65534;

// Connections that this thread begins meanwhile belong to that user. Only root may.
struct AsNobody {
  AsNobody() { ::setfsuid(nobody); }
  ~AsNobody() { ::setfsuid(::geteuid()); }
};

}  // namespace pelora::fakes

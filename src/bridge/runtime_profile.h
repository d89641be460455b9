#pragma once

#include <string_view>

namespace pelora {

// Of what the service and a bridge say to each other.
inline constexpr int bridgeProtocolVersion = 2;

enum class RuntimeProfile { desktop, hosted };

inline std::string_view nameOf(RuntimeProfile profile) {
  return profile == RuntimeProfile::hosted ? "hosted" : "desktop";
}

}  // namespace pelora

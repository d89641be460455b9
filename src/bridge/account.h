#pragma once

#include <cstdint>
#include <string>

#include "bridge/configuration.h"

namespace pelora {

// To whom something on this machine belongs. The same numbers at another service are somebody else.
struct Account {
  std::string service;  // the address of its API, without a trailing "/"
  std::uint64_t tenantID = 0, userID = 0;

  bool isNobody() const { return tenantID == 0 && userID == 0; }

  auto operator<=>(const Account&) const = default;
};

// Whose configuration this is, signed in or not.
inline Account accountOf(const Config& config) { return {config.cloudBase(), config.tenantID, config.userID}; }

}  // namespace pelora

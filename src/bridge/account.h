#pragma once

#include <cstdint>
#include <string>

#include "bridge/configuration.h"

namespace pelora {

// The owner of something on this machine. The same numbers at another service are another account.
struct Account {
  std::string service;  // the address of its API, without a trailing "/"
  std::uint64_t tenantID = 0, userID = 0;

  bool isNobody() const { return tenantID == 0 && userID == 0; }

  auto operator<=>(const Account&) const = default;
};

// The account that the configuration names, signed in or not.
inline Account accountOf(const Config& config) { return {config.cloudBase(), config.tenantID, config.userID}; }

inline std::string nameOf(const Account& account) {
  return fmt::format("{}/{}/{}", account.service, account.tenantID, account.userID);
}

// Whether the service may hand out work to this machine under the account. The user allows it for one account; a file
// with the switch alone, as people write it, allows it for any.
inline bool localLoopEnabled(const Config& config, const Account& account) {
  return config.localLoopEnabled && (config.localLoopAccount.empty() || config.localLoopAccount == nameOf(account));
}

}  // namespace pelora

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pelora::http {

// A web address in its parts, as the client understands it.
struct URL {
  std::string scheme;  // lower case
  bool hasLogin = false;
  std::string host;  // lower case, an IPv6 address in brackets; "127.1" has become "127.0.0.1"
  std::uint16_t port = 0;
  std::string target;  // path and query, as a request names them

  std::string origin() const { return fmt::format("{}://{}:{}", scheme, host, port); }
};

// The errors never tell the address: it may hold a secret.
Result<URL> parseURL(std::string_view text);

// The address that `reference` means in an answer from `base`.
Result<std::string> resolveURL(std::string_view base, std::string_view reference);

}  // namespace pelora::http

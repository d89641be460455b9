#pragma once

#include <string_view>

#include "base/result.h"

struct sockaddr;

namespace pelora::http {

// Whether an address belongs to the open network: not this machine, its local network, a link, a
// cloud's metadata service or any other reserved range. IPv4 addresses within IPv6 ones count too.
bool isPublicAddress(const sockaddr* address);

// Whether a web address may be fetched for somebody else: http or https, without a login, to a host
// that is no reserved name or address. Names are looked at again when they resolve.
Result<> checkPublicURL(std::string_view url);

}  // namespace pelora::http

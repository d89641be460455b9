#pragma once

#include <string_view>

#include "base/result.h"

struct sockaddr;

namespace pelora::http {

// Whether an address may be called for somebody else: not this machine, a private network, a single
// link (where clouds answer with credentials) or a group. An IPv4 address within an IPv6 one counts
// as itself.
bool isPublicAddress(const sockaddr* address);

// Whether a web address may be fetched for somebody else: http or https, without a login, to a host
// that is neither this machine by name nor an address that isn't public. What a name resolves to is
// looked at when the client connects.
Result<> checkPublicURL(std::string_view url);

}  // namespace pelora::http

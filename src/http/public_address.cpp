#include "http/public_address.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "base/text.h"
#include "http/url.h"

namespace pelora::http {

namespace {

// An IPv4 address stands in the IPv6 one that the system maps it to.
using Bytes = std::array<unsigned char, 16>;

struct Network {
  const char* start;
  int bits;
};

constexpr Network blocked[] = {
    {"::ffff:0.0.0.0", 128},      // any address of this machine
    {"::ffff:10.0.0.0", 104},     // private
    {"::ffff:127.0.0.0", 104},    // this machine
    {"::ffff:169.254.0.0", 112},  // link
    {"::ffff:172.16.0.0", 108},   // private
    {"::ffff:192.168.0.0", 112},  // private
    {"::ffff:224.0.0.0", 100},    // groups
    {"::", 128},                  // any address of this machine
    {"::1", 128},                 // this machine
    {"fc00::", 7},                // private
    {"fe80::", 10},               // link
    {"ff00::", 8},                // groups
};

bool isWithin(const Bytes& address, const Network& range) {
  Bytes start;
  ::inet_pton(AF_INET6, range.start, start.data());
  for (int byte = 0; byte * 8 < range.bits; ++byte) {
    int mask = 0xFF00 >> std::min(8, range.bits - byte * 8) & 0xFF;
    if (((address[std::size_t(byte)] ^ start[std::size_t(byte)]) & mask) != 0) return false;
  }
  return true;
}

Bytes mapped(const void* address4) {
  Bytes address{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
  std::memcpy(&address[12], address4, 4);
  return address;
}

bool isPublic(const Bytes& address) {
  if (isWithin(address, {"64:ff9b::", 96})) return isPublic(mapped(&address[12]));  // NAT64
  if (isWithin(address, {"2002::", 16})) return isPublic(mapped(&address[2]));      // 6to4
  return std::none_of(std::begin(blocked), std::end(blocked),
                      [&](const auto& range) { return isWithin(address, range); });
}

// Whether a host is an address, and one that isn't public.
bool isPrivate(const std::string& host) {
  Bytes address{};
  auto text = host.starts_with('[') ? host.substr(1, host.size() - 2) : "::ffff:" + host;
  if (::inet_pton(AF_INET6, text.c_str(), address.data()) == 1) return !isPublic(address);
  return host.starts_with('[');  // one that isn't understood
}

}  // namespace

bool isPublicAddress(const sockaddr* address) {
  if (address->sa_family == AF_INET) return isPublic(mapped(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr));
  if (address->sa_family != AF_INET6) return false;
  return isPublic(std::to_array(reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr.s6_addr));
}

Result<> checkPublicURL(std::string_view text) {
  auto url = TRY(parseURL(text));
  if (url.scheme != "http" && url.scheme != "https") return fail("unsupported URL scheme {}", text::quote(url.scheme));
  if (url.hasLogin) return fail("refusing an address with a login");
  if (url.host.empty()) return fail("URL has no host");
  auto name = url.host.substr(0, url.host.find_last_not_of('.') + 1);
  if (name == "localhost" || name.ends_with(".localhost")) return fail("refusing to download from localhost");
  if (isPrivate(url.host)) return fail("refusing to download from a private address");
  return {};
}

}  // namespace pelora::http

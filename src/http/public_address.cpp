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

using Bytes = std::array<unsigned char, 16>;

// An IPv4 address stands in the first four bytes.
struct Network {
  Bytes start;
  int bits;
};

constexpr Network blocked4[] = {
    {{0, 0, 0, 0}, 32},  // any address of this machine
    {{10}, 8},           // private
    {{127}, 8},          // this machine
    {{169, 254}, 16},    // link
    {{172, 16}, 12},     // private
    {{192, 168}, 16},    // private
    {{224}, 4},          // groups
};

constexpr Network blocked6[] = {
    {{}, 128},  // any address of this machine
    {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}, 128},
    {{0xFC}, 7},         // private
    {{0xFE, 0x80}, 10},  // link
    {{0xFF}, 8},         // groups
};

// Ranges whose addresses carry an IPv4 one, and at which byte.
constexpr struct {
  Network range;
  std::size_t at;
} carriers[] = {
    {{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF}, 96}, 12},  // mapped
    {{{0, 0x64, 0xFF, 0x9B}, 96}, 12},                       // NAT64
    {{{0x20, 0x02}, 16}, 2},                                 // 6to4
};

bool isWithin(const Bytes& address, const Network& range) {
  for (int byte = 0; byte * 8 < range.bits; ++byte) {
    int mask = 0xFF00 >> std::min(8, range.bits - byte * 8) & 0xFF;
    if (((address[std::size_t(byte)] ^ range.start[std::size_t(byte)]) & mask) != 0) return false;
  }
  return true;
}

template <std::size_t count>
bool isWithinAny(const Bytes& address, const Network (&ranges)[count]) {
  return std::any_of(std::begin(ranges), std::end(ranges),
                     [&](const Network& range) { return isWithin(address, range); });
}

bool isPublic4(const Bytes& address) { return !isWithinAny(address, blocked4); }

bool isPublic6(const Bytes& address) {
  for (const auto& [range, at] : carriers) {
    if (!isWithin(address, range)) continue;
    Bytes carried{};
    std::copy_n(address.begin() + at, 4, carried.begin());
    return isPublic4(carried);
  }
  return !isWithinAny(address, blocked6);
}

// Whether a host is an address, and one that isn't public.
bool isPrivate(std::string host) {
  Bytes address{};
  if (::inet_pton(AF_INET, host.c_str(), address.data()) == 1) return !isPublic4(address);
  if (!host.starts_with('[')) return false;
  host = host.substr(1, host.size() - 2);
  return ::inet_pton(AF_INET6, host.c_str(), address.data()) != 1 || !isPublic6(address);
}

}  // namespace

bool isPublicAddress(const sockaddr* address) {
  Bytes bytes{};
  if (address->sa_family == AF_INET) {
    std::memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, 4);
    return isPublic4(bytes);
  }
  if (address->sa_family != AF_INET6) return false;
  std::memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr, bytes.size());
  return isPublic6(bytes);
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

#include "remote/host/local_adapters.h"

#include <arpa/inet.h>

#include "base/text.h"
#include "http/url.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::remote {

namespace {

// "localhost", or an address of this machine, also one of IPv4 written as one of IPv6.
bool remoteAdapterLoopbackHost(std::string_view host) {
  host = text::trim(host);
  while (host.starts_with('[')) host.remove_prefix(1);
  while (host.ends_with(']')) host.remove_suffix(1);
  if (text::sameIgnoringCase(host, "localhost")) return true;
  std::string address(host);
  in_addr four{};
  if (::inet_pton(AF_INET, address.c_str(), &four) == 1) return ntohl(four.s_addr) >> 24 == 127;
  in6_addr six{};
  if (::inet_pton(AF_INET6, address.c_str(), &six) != 1) return false;
  return IN6_IS_ADDR_LOOPBACK(&six) || (IN6_IS_ADDR_V4MAPPED(&six) && six.s6_addr[12] == 127);
}

}  // namespace

Result<RemoteLocalAdapter> normaliseRemoteLocalAdapter(RemoteLocalAdapter adapter) {
  for (auto* part : {&adapter.id, &adapter.label, &adapter.kind, &adapter.baseURL, &adapter.model}) {
    *part = text::trimmed(*part);
  }
  while (adapter.baseURL.ends_with('/')) adapter.baseURL.pop_back();
  if (!runtime::isPlainName(adapter.id, 128) || adapter.model.empty()) return fail("adapter identifier is not valid");
  if (adapter.label.empty()) adapter.label = adapter.id;
  if (!runtime::isPlainName(adapter.label, 96, " ()+-._")) return fail("adapter label is not valid");
  if (!text::isOneOf(adapter.kind, {"ollama", "openai-compatible"})) return fail("adapter kind is not supported");
  auto url = http::parseURL(adapter.baseURL);
  bool isLocal = url && url->scheme == "http" && !url->hasLogin && remoteAdapterLoopbackHost(url->host);
  if (!isLocal || adapter.baseURL.find_first_of("?#") != std::string::npos) {
    return fail("adapter endpoint must be local loopback");
  }
  return adapter;
}

std::vector<RemoteLocalAdapter> remoteLocalAdapters(const Config& config) {
  std::vector<RemoteLocalAdapter> usable;
  for (const auto& entry : config.remoteLocalAdapters) {
    auto read = json::decode<RemoteLocalAdapter>(entry.text);
    auto adapter = read ? normaliseRemoteLocalAdapter(std::move(*read)) : fail(read.error());
    if (!adapter) continue;
    bool isTaken = std::any_of(usable.begin(), usable.end(), [&](auto& earlier) { return earlier.id == adapter->id; });
    if (!isTaken) usable.push_back(std::move(*adapter));
  }
  return usable;
}

}  // namespace pelora::remote

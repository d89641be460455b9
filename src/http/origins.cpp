#include "http/origins.h"

#include <algorithm>

#include "base/process.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::http {

namespace {

std::string normalized(std::string_view origin) { return text::lower(text::trim(origin)); }

bool isPage(std::string_view origin) {
  const auto& pages = product::pageOrigins;
  if (std::find(pages.begin(), pages.end(), origin) == pages.end()) return false;
  return !origin.ends_with(product::developmentHost) || developmentPageAllowed();
}

}  // namespace

bool terminalOriginAllowed(std::string_view origin) {
  auto page = normalized(origin);
  return page.empty() || isPage(page);
}

bool permissionOriginAllowed(std::string_view origin) { return isPage(normalized(origin)); }

bool desktopSetupOriginAllowed(std::string_view origin) {
  auto page = normalized(origin);
  return isPage(page) && page != product::serviceOrigin;
}

bool developmentPageAllowed() { return !environmentVariable("PELORA_DEVELOPMENT").empty(); }

bool webSocketOriginAllowed(std::string_view origin, std::string_view requestHost) {
  auto page = normalized(origin);
  if (page.empty()) return true;
  auto at = page.find("://");
  if (at == page.npos) return false;
  auto host = std::string_view(page).substr(at + 3);
  if (host == text::lower(requestHost)) return true;
  if (host == product::developmentHost) return developmentPageAllowed();
  constexpr std::string_view hosts[] = {product::webViewHost, product::frameworkHost, product::serviceHost,
                                        "localhost"};
  return std::find(std::begin(hosts), std::end(hosts), host) != std::end(hosts);
}

bool isLoopbackHost(std::string_view host) {
  auto name = text::lower(text::trim(host));
  if (name.starts_with("[")) return name == "[::1]" || name.starts_with("[::1]:");
  name.resize(std::min(name.find(':'), name.size()));
  if (name == "localhost") return true;
  auto parts = text::split(name, ".");
  auto isByte = [](std::string_view part) { return text::toNumber<unsigned char>(part).has_value(); };
  return parts.size() == 4 && parts[0] == "127" && std::all_of(parts.begin(), parts.end(), isByte);
}

}  // namespace pelora::http

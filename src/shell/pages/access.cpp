#include "shell/pages/access.h"

#include <array>

#include "base/json.h"
#include "http/origins.h"
#include "shell/embedded.h"
#include "shell/settings.h"

namespace pelora::shell {

namespace {

constexpr std::array origins = {appOrigin, developmentOrigin};
constexpr std::array windows = {std::string_view("main"), std::string_view("quick-capture")};

}  // namespace

std::string CommandAccess::clientScript() const {
  return fmt::format("({})({}, {});", embedded::pageClient, json::encode(key_), json::encode(origins));
}

std::vector<std::string> CommandAccess::pagePatterns() {
  std::vector<std::string> patterns;
  for (auto origin : origins) patterns.push_back(fmt::format("{}/*", origin));
  return patterns;
}

bool CommandAccess::admits(const platform::PageCall& call, std::string_view key) const {
  bool ownPage = std::any_of(origins.begin(), origins.end(), [&](std::string_view origin) {
    return call.pageURL.starts_with(origin) && call.pageURL.substr(origin.size()).starts_with('/') &&
           (origin != developmentOrigin || http::developmentPageAllowed());
  });
  bool ownWindow = std::find(windows.begin(), windows.end(), call.window) != windows.end();
  return ownPage && ownWindow && sameSecret(key, key_);
}

std::string forOwnPages(std::string_view script) {
  // Only operators and what no page can redefine: a stranger's page must not learn what the script holds.
  std::string condition;
  for (auto origin : origins) {
    condition += fmt::format("{}location.protocol + '//' + location.host === {}", condition.empty() ? "" : " || ",
                             json::encode(origin));
  }
  return fmt::format("if ({}) {}", condition, script);
}

}  // namespace pelora::shell

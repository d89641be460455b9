/*
 * Hands links to the pages in two ways: as an event for those that listen already, and as a
 * pending link that a page can fetch when it starts.
 */
#include "shell/window/deep_links.h"

#include "shell/log.h"
#include "shell/window/windows.h"

namespace pelora::shell {

namespace {

bool isSignIn(std::string_view url) { return url.starts_with("pelora://magic-login?"); }

}  // namespace

void DeepLinks::open(const std::vector<std::string>& urls) {
  for (const auto& url : urls) {
    // What follows may sign somebody in.
    logf("[deep-link] {}", std::string_view(url).substr(0, url.find_first_of("?#")));
    // Of several links each is sent as an event, but the last one alone stays pending.
    deliver(url);
  }
}

bool DeepLinks::openFrom(const std::vector<std::string>& arguments) {
  auto link = std::find_if(arguments.begin(), arguments.end(), isSignIn);
  if (link == arguments.end()) return false;
  // The first sign-in link is the one opened; further arguments are ignored.
  open({*link});
  return true;
}

void DeepLinks::handleSecondLaunch(const std::vector<std::string>& arguments) {
  if (!openFrom(arguments)) showMainWindow(windows_);
}

void DeepLinks::deliver(const std::string& url) {
  pending_ = url;  // a page that starts just now asks for it
  events_.sendText("deep-link", url);
  showMainWindow(windows_);
}

// Taking the pending link also clears it, so one page gets it; asking about a sign-in leaves it in
// place.
Commands DeepLinks::commands() {
  return {
      {"take_pending_deep_link", Runs::inlined,
       [this](const Call&) { return json::encode(std::exchange(pending_, std::nullopt)); }},
      {"has_pending_sign_in", Runs::inlined,
       [this](const Call&) { return json::encode(pending_ && isSignIn(*pending_)); }},
  };
}

}  // namespace pelora::shell

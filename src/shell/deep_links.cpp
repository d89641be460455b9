#include "shell/deep_links.h"

#include "base/text.h"

namespace pelora::shell {

namespace {

void bringForward(platform::Windows& windows) {
  // They fail only when the window is gone.
  (void)windows.show("main");
  (void)windows.unminimize("main");
  (void)windows.focus("main");
}

void deliver(Shell& shell, const std::string& url) {
  pendingDeepLink(shell).put(url);  // first, so that a page that starts just now finds it
  shell.emitStringEvent("deep-link", url);
  bringForward(shell.platform().windows);
}

}  // namespace

PendingDeepLink& pendingDeepLink(Shell& shell) {
  return shell.component<PendingDeepLink>([] { return std::make_unique<PendingDeepLink>(); });
}

void PendingDeepLink::put(std::string url) {
  std::lock_guard lock(mutex_);
  url_ = std::move(url);
}

std::optional<std::string> PendingDeepLink::take() {
  std::lock_guard lock(mutex_);
  return std::exchange(url_, std::nullopt);
}

void openDeepLinks(Shell& shell, const std::vector<std::string>& urls) {
  for (const auto& url : urls) {
    // What follows may sign somebody in.
    logLine(fmt::format("[deep-link] {}", std::string_view(url).substr(0, url.find_first_of("?#"))));
    deliver(shell, url);
  }
}

void takeSecondLaunch(Shell& shell, const std::vector<std::string>& arguments) {
  for (const auto& argument : arguments) {
    if (argument.starts_with("pelora://magic-login?")) return deliver(shell, argument);
  }
  bringForward(shell.platform().windows);
}

Commands deepLinkCommands() {
  return {
      {"take_pending_deep_link", Runs::inlined,
       [](Shell& shell, const Arguments&) { return json::encode(pendingDeepLink(shell).take()); }},
  };
}

}  // namespace pelora::shell

#include "shell/page_events.h"

#include "shell/command_access.h"

namespace pelora::shell {

PageEvents& pageEvents(Shell& shell) {
  return shell.component<PageEvents>([&] { return std::make_unique<PageEvents>(shell); });
}

void PageEvents::send(std::string_view event, std::string payloadJSON, std::string_view window) {
  bool first = false;
  {
    std::lock_guard lock(mutex_);
    first = waiting_.empty();
    waiting_.push_back({std::string(event), std::move(payloadJSON), std::string(window)});
  }
  // One delivery takes all that has come until it runs.
  if (first) shell_.platform().loop.post([this] { deliver(); });
}

void PageEvents::listen(const std::string& window, const std::string& event) { wanted_[window].insert(event); }

void PageEvents::deliver() {
  std::vector<Event> events;
  {
    std::lock_guard lock(mutex_);
    events.swap(waiting_);
  }
  for (const auto& [window, wanted] : wanted_) {
    std::vector<std::array<std::string_view, 2>> batch;
    for (const auto& event : events) {
      bool meant = event.window.empty() || event.window == window;
      if (meant && wanted.contains(event.name)) batch.push_back({event.name, event.payload});
    }
    if (batch.empty()) continue;
    // Nobody listens any more in a window that is gone.
    (void)shell_.platform().windows.runScript(window,
                                              forOwnPages(fmt::format("pelora.receive({})", json::encode(batch))));
  }
}

}  // namespace pelora::shell

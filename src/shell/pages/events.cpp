/*
 * Gathers events from any thread and hands them to the pages on the main thread. send() puts them
 * in waiting_ under the lock; deliver() takes them all and runs one script for each window that
 * listens to any of them.
 */
#include "shell/pages/events.h"

#include "base/json.h"
#include "shell/pages/access.h"

namespace pelora::shell {

void PageEvents::send(std::string_view event, std::string payloadJSON, std::string_view window) {
  bool first = false;
  {
    std::lock_guard lock(mutex_);
    // Only the event that finds the list empty posts a delivery, so three quick ones cause one.
    first = waiting_.empty();
    waiting_.push_back({std::string(event), std::move(payloadJSON), std::string(window)});
  }
  // One delivery takes all that has come until it runs.
  if (first) loop_.post([this] { deliver(); });
}

void PageEvents::sendText(std::string_view event, std::string_view payload) { send(event, json::encode(payload)); }

void PageEvents::listen(const std::string& window, const std::string& event) { wanted_[window].insert(event); }

void PageEvents::deliver() {
  std::vector<Event> events;
  {
    // Held for the swap only, so that senders needn't wait while scripts run.
    std::lock_guard lock(mutex_);
    events.swap(waiting_);
  }
  for (const auto& [window, wanted] : wanted_) {
    // The views point into `events`, which stays unchanged until the loop ends.
    std::vector<std::array<std::string_view, 2>> batch;
    for (const auto& event : events) {
      bool meant = event.window.empty() || event.window == window;
      if (meant && wanted.contains(event.name)) batch.push_back({event.name, event.payload});
    }
    if (batch.empty()) continue;
    auto script = forOwnPages(fmt::format("pelora.receive({})", json::encode(batch)));
    (void)windows_.runScript(window, script);  // nobody listens in a window that is gone
  }
}

}  // namespace pelora::shell

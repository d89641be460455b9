#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/loop.h"
#include "platform/windows.h"

namespace pelora::shell {

// Events on their way to the pages. They reach each page in the order in which they were sent, and
// every page that had asked for them by then.
class PageEvents {
 public:
  PageEvents(platform::Loop& loop, platform::Windows& windows) : loop_(loop), windows_(windows) {}

  // Any thread; never waits. To one window, or with none to all.
  void send(std::string_view event, std::string payloadJSON, std::string_view window = {});
  void sendText(std::string_view event, std::string_view payload);

  // Main thread. From now on the window's pages get this event. Never taken back: a page that comes
  // back from the window's history still listens, and pages pass over what they don't want.
  void listen(const std::string& window, const std::string& event);

 private:
  struct Event {
    std::string name, payload, window;
  };

  void deliver();

  platform::Loop& loop_;
  platform::Windows& windows_;
  std::map<std::string, std::set<std::string>> wanted_;  // window -> events; main thread

  std::mutex mutex_;
  std::vector<Event> waiting_;
};

}  // namespace pelora::shell

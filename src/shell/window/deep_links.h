#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shell/pages/call.h"
#include "shell/pages/events.h"

namespace pelora::shell {

// Links to the program go to its pages and bring the main window to the front. Main thread.
class DeepLinks {
 public:
  DeepLinks(platform::Windows& windows, PageEvents& events) : windows_(windows), events_(events) {}

  // Those that the system gives the program to open.
  void open(const std::vector<std::string>& urls);

  // Those among a start's own arguments: sign-in links only. False when there is none.
  bool openFrom(const std::vector<std::string>& arguments);

  // A second start of the program brings this one to the front.
  void handleSecondLaunch(const std::vector<std::string>& arguments);

  // take_pending_deep_link; and has_pending_sign_in, for a page that leaves such a link to a later one.
  Commands commands();

 private:
  void deliver(const std::string& url);

  platform::Windows& windows_;
  PageEvents& events_;
  std::optional<std::string> pending_;  // the last one that no page has taken yet
};

}  // namespace pelora::shell

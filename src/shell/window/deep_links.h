#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "shell/shell.h"

namespace pelora::shell {

// The last link to the program that no page has taken yet. A page that wasn't there when it came
// asks for it. Any thread.
class PendingDeepLink {
 public:
  void put(std::string url);
  std::optional<std::string> take();

 private:
  std::mutex mutex_;
  std::optional<std::string> url_;
};

PendingDeepLink& pendingDeepLink(Shell& shell);

// Links that the system gives the program to open.
void openDeepLinks(Shell& shell, const std::vector<std::string>& urls);

// A second start of the program brings this one to the front, with the sign-in link that it was
// given, if any.
void takeSecondLaunch(Shell& shell, const std::vector<std::string>& arguments);

Commands deepLinkCommands();  // take_pending_deep_link

}  // namespace pelora::shell

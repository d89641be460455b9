#pragma once

#include <map>
#include <string>

#include "base/tasks.h"
#include "platform/pages.h"
#include "shell/pages/access.h"
#include "shell/pages/call.h"

namespace pelora::shell {

// All that pages can have the program do by name. Filled before the first page calls.
class CommandTable {
 public:
  // Commands that take their time run among `tasks`.
  CommandTable(const CommandAccess& access, Tasks& tasks) : access_(access), tasks_(tasks) {}

  // Fails when two have the same name.
  Result<> add(const std::vector<Commands>& lists);

  // Main thread. A task's answer comes when it has ended.
  void answer(platform::PageCall call, platform::PageReply reply) const;

 private:
  const CommandAccess& access_;
  Tasks& tasks_;
  std::map<std::string, PageCommand, std::less<>> byName_;
};

}  // namespace pelora::shell

#pragma once

#include <string>
#include <string_view>

#include "platform/pages.h"
#include "shell/shell.h"

// All that pages, menus and the tray can have the program do by name.
namespace pelora::shell {

// Answers a page's call; main thread. A task's answer comes when it has ended.
void answerCall(Shell& shell, platform::PageCall call, platform::PageReply reply);

// Runs a command for the shell itself, here and now, wherever pages have it run.
Result<std::string> runCommand(Shell& shell, std::string_view name, std::string arguments = "{}");

}  // namespace pelora::shell

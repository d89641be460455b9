#pragma once

#include <string>
#include <vector>

#include "platform/desktop.h"

namespace pelora::platform::posix {

// Where this program lies and keeps its data. `identifier` names the data's folder.
Folders foldersOf(const std::string& identifier);

// The arguments of main(). Every user of the machine can read those of a running program, and a link may sign somebody
// in, so what begins with "pelora:" is blank there afterwards.
std::vector<std::string> takeArguments(int count, char** arguments);

// Takes the links out of a start's arguments: "--open-url URL".
std::vector<std::string> takeOpenedURLs(std::vector<std::string>& arguments);

// Those of the next run, from /proc/self/cmdline, where each ends with a zero byte. Without links: none opens twice.
std::vector<std::string> argumentsForNextRun(std::string_view commandLine);

// Puts a new run of the program in the place of this one, with the same arguments, streams and
// process number; links aren't opened a second time.
[[noreturn]] void startAnew(const std::string& executable);

}  // namespace pelora::platform::posix

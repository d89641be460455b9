#pragma once

#include <string>
#include <vector>

#include "platform/desktop.h"

namespace pelora::platform::posix {

// Where this program lies and keeps its data. `identifier` names the data's folder.
Folders foldersOf(const std::string& identifier);

// Takes the links out of a start's arguments: "--open-url URL".
std::vector<std::string> takeOpenedURLs(std::vector<std::string>& arguments);

// Puts a new run of the program in the place of this one, with the same arguments, streams and
// process number; links aren't opened a second time.
[[noreturn]] void startAnew(const std::string& executable);

// The run that startAnew() begins still has the children of the one before. This takes note of their
// end; without it they would stay in the process table.
void awaitInheritedChildren();

}  // namespace pelora::platform::posix

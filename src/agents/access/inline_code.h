#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/access/known_commands.h"

namespace pelora::agents {

// What a script within a command line does, as in `python3 -c "…"`, as far as its text tells.
struct InlineCode {
  bool startsPrograms = false;  // or may do so, as nothing is known of it
  bool reachesOut = false, changesFiles = false;
  bool usesHome = false;              // the user's home folder
  std::vector<std::string> names;     // texts that may be names of files
  std::vector<std::string> writesTo;  // files that it changes for sure
};

// `line` is all that the shell was given, as the script may stand behind "<<".
InlineCode readInlineCode(std::string_view program, Words words, std::string_view line);

}  // namespace pelora::agents

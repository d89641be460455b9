#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::agents {

// What a script within a command line does, as in `python3 -c "…"`, as far as its text tells.
struct InlineCode {
  bool startsPrograms = false, reachesOut = false, changesFiles = false;
  bool usesHome = false;           // the user's home folder
  std::vector<std::string> names;  // texts that may be names of files
};
InlineCode readInlineCode(std::string_view code);

}  // namespace pelora::agents

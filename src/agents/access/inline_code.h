#pragma once

#include <string>
#include <vector>

#include "base/shell_command.h"

namespace pelora::agents {

// What code on a command line does, as far as its words tell: "python3 -c '…'", "awk '…'".
struct InlineCode {
  std::vector<ShellWord> names;  // of files, among other texts
  bool startsPrograms, reachesOut, changesFiles;
};
InlineCode readCode(std::string code);

}  // namespace pelora::agents

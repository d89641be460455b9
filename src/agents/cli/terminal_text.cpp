#include "agents/cli/terminal_text.h"

#include <re2/re2.h>

namespace pelora::agents {

std::string shownInTerminal(std::string_view line) {
  static const re2::RE2 control(R"(\x1b\[[0-?]*[ -/]*[@-~])");
  std::string shown(line);
  re2::RE2::GlobalReplace(&shown, control, "");
  return shown.substr(shown.rfind('\r') + 1);
}

}  // namespace pelora::agents

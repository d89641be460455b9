#include "agents/cli/terminal_text.h"

#include <re2/re2.h>

namespace pelora::agents {

std::string shownInTerminal(std::string_view printed) {
  static const re2::RE2 control(R"(\x1b(?:\[[0-?]*)?[ -/]*[0-~])"), writtenOver(R"([^\n]*\r([^\r\n]))", RE2::Latin1);
  std::string shown(printed);
  re2::RE2::GlobalReplace(&shown, control, "");
  re2::RE2::GlobalReplace(&shown, writtenOver, "\\1");
  return shown;
}

}  // namespace pelora::agents

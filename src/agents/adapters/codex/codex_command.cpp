#include "agents/adapters/codex/codex_command.h"

#include <vector>

#include "base/shell_command.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

std::string codexCommand(const json::Raw& command) { return runtime::sanitizeAsked(wholeCodexCommand(command)); }

std::string wholeCodexCommand(const json::Raw& command) {
  if (auto text = json::decode<std::string>(command.text)) return withoutShell(*text).value_or(*text);
  auto words = json::decode<std::vector<std::string>>(command.text);
  return words ? withoutShell(*words).value_or(text::join(*words, " ")) : "";
}

}  // namespace pelora::agents

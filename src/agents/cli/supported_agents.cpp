#include "agents/cli/supported_agents.h"

#include <array>

#include "base/text.h"

namespace pelora::agents {

Result<> checkSupportedCLI(std::string_view cli) {
  constexpr std::array supportedCLIs = {"claude", "codex"};
  if (!text::isOneOf(cli, supportedCLIs)) return fail("unsupported cli: {} (expected claude or codex)", cli);
  return {};
}

Result<fs::path> chatCLIWorkspace(const Config& config) {
  auto folder = config.dataFolder() / "chat-cli";
  TRY_IN("create chat workspace", files::makeFolders(folder));
  return folder;
}

}  // namespace pelora::agents

#include "agents/cli/supported_agents.h"

#include "agents/access/agent_facts.h"

namespace pelora::agents {

Result<> checkSupportedCLI(std::string_view cli) {
  const auto* agent = findAgent(cli);
  if (!agent || !agent->chats) return fail("unsupported cli: {} (expected claude or codex)", cli);
  return {};
}

Result<fs::path> chatCLIWorkspace(const Config& config) {
  auto folder = config.dataFolder() / "chat-cli";
  TRY_IN("create chat workspace", files::makeFolders(folder));
  return folder;
}

}  // namespace pelora::agents

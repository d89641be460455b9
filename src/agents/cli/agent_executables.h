#pragma once

#include "agents/cli/launcher.h"

// The programs that the providers of AI turns run for as long as they live.
namespace pelora::agents {

struct ManagedExecutable {
  std::string cli;           // the agent's name
  fs::path program;          // empty when it isn't there
  bool verified = false;     // found by the bridge, not named by the user
  Variables variables = {};  // for its process, over those that programs get anyway
};

ManagedExecutable resolveManagedCLIExecutable(Launcher& launcher, const Context& context, const std::string& agent);

Command managedCLICommand(const Launcher& launcher, const ManagedExecutable& executable,
                          const std::vector<std::string>& arguments, const fs::path& folder);

// The script that speaks with Claude, in the folder that `PELORA_CLAUDE_HELPER_DIR` names or else beside this program.
// Empty when there is none.
fs::path resolveManagedClaudeHelper();

// That script in Node.js. It starts the Claude that `PELORA_CLAUDE_CLI_PATH` names, else the one on its search path.
Result<Command> managedClaudeHelperCommand(Launcher& launcher, const Context& context, ManagedExecutable claude,
                                           const fs::path& helper, const fs::path& folder);

}  // namespace pelora::agents

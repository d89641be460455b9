#include "agents/cli/agent_executables.h"

#include "agents/cli/claude_program_cache.h"
#include "base/text.h"

namespace pelora::agents {

ManagedExecutable resolveManagedCLIExecutable(Launcher& launcher, const Context& context, const std::string& agent) {
  auto program = launcher.resolveCLILaunch(context, agent);
  bool named = !chosenProgram(launcher.bridge().device().devEnvironment(), agent).empty();
  return {.cli = agent, .program = program, .verified = !program.empty() && !named};
}

Command managedCLICommand(const Launcher& launcher, const ManagedExecutable& executable,
                          const std::vector<std::string>& arguments, const fs::path& folder) {
  auto environment = launcher.agentEnv(executable.program);
  for (const auto& [name, value] : executable.variables) environment.set(name, value);
  return {
      .program = executable.program, .arguments = arguments, .folder = folder, .environment = std::move(environment)};
}

fs::path resolveManagedClaudeHelper() {
  fs::path folder = text::trim(environmentVariable("PELORA_CLAUDE_HELPER_DIR"));
  if (folder.empty()) folder = files::ownProgram().parent_path() / "resources/claude-helper";
  for (const auto* name :
       {"helper.mjs", "dist/helper.js", "src/helper.ts", "active/helper.mjs", "active/src/helper.ts"}) {
    auto file = folder / name;
    std::error_code unreadable;
    if (fs::is_regular_file(file, unreadable)) return file;
  }
  return {};
}

Result<Command> managedClaudeHelperCommand(Launcher& launcher, const Context& context, ManagedExecutable claude,
                                           const fs::path& helper, const fs::path& folder) {
  if (helper.empty()) return fail("managed Claude helper is unavailable");
  std::string program = TRY_IN("prepare managed Claude CLI", materializeManagedClaudeCLI(context, helper));
  if (program.empty() && !claude.verified) program = claude.program;
  if (!program.empty()) claude.variables.insert_or_assign("PELORA_CLAUDE_CLI_PATH", program);

  auto node = launcher.findOnHost(context, "node");
  if (!node) return fail("Node.js 18 or newer is required for the managed Claude helper");
  auto command = managedCLICommand(launcher, claude, {helper}, folder);
  command.program = *node;
  return command;
}

}  // namespace pelora::agents

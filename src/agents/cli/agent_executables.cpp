#include "agents/cli/agent_executables.h"

#include "agents/cli/claude_program_cache.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// `words`: the program and its arguments.
Command managedCommand(const Launcher& launcher, const ManagedExecutable& executable,
                       const std::vector<std::string>& words, const fs::path& folder) {
  const auto& [cli, mode, verified, variables] = executable;
  if (mode.viaWSL) return wslProgramCommand(mode.distro, words, variables, folder);
  auto environment = launcher.cliChildEnv(mode);
  refuseHiddenRepositories(environment);
  for (const auto& [name, value] : variables) environment.set(name, value);
  return {.program = words.front(),
          .arguments = {words.begin() + 1, words.end()},
          .folder = folder,
          .environment = std::move(environment)};
}

}  // namespace

ManagedExecutable resolveManagedCLIExecutable(Launcher& launcher, const Context& context, const std::string& agent) {
  auto mode = launcher.resolveCLILaunch(context, agent);
  bool named = !chosenProgram(launcher.bridge().device().devEnvironment(), agent).empty();
  return {.cli = agent, .mode = mode, .verified = mode.found && !named};
}

Command managedCLICommand(const Launcher& launcher, const ManagedExecutable& executable,
                          const std::vector<std::string>& arguments, const fs::path& folder) {
  return managedCommand(launcher, executable, cliWords(executable.mode, executable.cli, arguments), folder);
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
  if (program.empty()) program = claude.mode.binOverride;
  if (!program.empty()) claude.variables.insert_or_assign("PELORA_CLAUDE_CLI_PATH", program);

  std::string node = "node";
  if (!claude.mode.viaWSL) {
    auto found = launcher.findOnHost(context, node);
    if (!found) return fail("Node.js 18 or newer is required for the managed Claude helper");
    node = *found;
  }
  return managedCommand(launcher, claude, {node, cliExecutablePath(claude.mode, helper)}, folder);
}

}  // namespace pelora::agents

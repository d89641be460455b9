#include "agents/cli/launcher.h"

#include "agents/access/agent_facts.h"
#include "agents/access/turn_folder.h"
#include "agents/cli/own_stashes.h"
#include "agents/repositories/git_command.h"
#include "base/program_folders.h"
#include "base/text.h"
#include "base/user_shell.h"
#include "bridge/database_file.h"

namespace pelora::agents {

namespace {

// The OpenCode that comes with the desktop application.
std::optional<fs::path> stagedOpenCode() {
  auto named = environmentVariable("OPENCODE_DIR");
  fs::path folder = text::trim(named);
  if (folder.empty()) return {};
#ifdef __aarch64__
  constexpr auto forProcessor = "opencode-arm64";
#else
  constexpr auto forProcessor = "opencode-x64";
#endif
  std::vector<fs::path> candidates;
  for (const auto* name : {forProcessor, "opencode"}) {
    candidates.push_back(folder / "active" / name);
    candidates.push_back(folder / name);
  }
  for (const auto& version : versionFolders(folder / "active")) candidates.push_back(version / "opencode");
  for (const auto& candidate : candidates) {
    if (auto found = findProgram(candidate.string(), {})) return found;
  }
  return {};
}

std::string whereItWasLookedFor(const std::string& program) {
  return fmt::format(
      "{0} not found. Checked /usr/local/bin, ~/.local/bin, ~/.npm-global/bin and your login shell ({1}). "
      "Install {0} and ensure it is on your login-shell PATH, then reopen the app.",
      program, userShell());
}

}  // namespace

std::string chosenProgram(const DevEnvironment& environment, std::string_view agent) {
  const auto path = factsOf(agent).chosenPath;
  return path ? text::trimmed(environment.*path) : "";
}

std::string cliNotFoundMessage(std::string_view agent) {
  return factsOf(agent).program + " CLI not found on PATH. Install it and ensure it is signed in.";
}

fs::path Launcher::resolveCLILaunch(const Context& context, std::string_view agent) {
  auto environment = bridge_.device().devEnvironment();
  auto chosen = chosenProgram(environment, agent);
  if (environment.target == "wsl") return {};  // there is no such subsystem here
  if (chosen.empty()) return findOnHost(context, factsOf(agent).program).value_or("");
  return findProgram(chosen, {}) && works(context, chosen) ? chosen : "";
}

bool Launcher::works(const Context& context, const std::string& program) {
  {
    std::lock_guard lock(mutex_);
    if (working_.contains(program)) return true;
  }
  Command version{.program = program, .arguments = {"--version"}, .environment = cliChildEnv(program)};
  if (!run(context.within(4s), version).succeeded()) return false;
  std::lock_guard lock(mutex_);
  working_.insert(program);
  return true;
}

std::optional<fs::path> Launcher::findOnHost(const Context& context, const std::string& program) {
  if (auto staged = program == "opencode" ? stagedOpenCode() : std::nullopt) return staged;
  auto look = [&] { return findProgram(program, cliChildEnv().get("PATH") + ":" + usualProgramFolders()); };
  if (auto found = look()) return found;
  loginShell_.ask(context);
  return look();
}

Result<fs::path> Launcher::resolveOpencodeBinary(const Context& context) {
  auto found = findOnHost(context, "opencode");
  if (!found) return fail("opencode is not installed (set OPENCODE_DIR or put opencode on PATH)");
  return *found;
}

bool Launcher::hasProgram(const Context& context, std::string_view agent) {
  return factsOf(agent).isEngine ? resolveOpencodeBinary(context).has_value()
                                 : !resolveCLILaunch(context, agent).empty();
}

Command Launcher::newCLICommand(const Context& context, std::string_view agent,
                                const std::vector<std::string>& arguments, const Variables& extra) {
  awaitLoginShell(context);
  auto program = resolveCLILaunch(context, agent);
  Command command{.program = program.empty() ? factsOf(agent).program : program.string(),
                  .arguments = arguments,
                  .environment = agentEnv(program, extra)};
  return command;
}

std::string Launcher::folderForLibraries() const {
  auto data = bridge_.config()->dataFolder(), folder = data / "agent-libraries";
  if (!database_file::isGone(data / "cache.db")) orLog("libraries of agents", files::makeFolders(folder));
  // Nobody else removes them. Those in use stay in memory.
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(folder, ignored)) {
    auto unpacked = entry.last_write_time(ignored);
    if (!ignored && fs::file_time_type::clock::now() - unpacked > 10min) fs::remove(entry.path(), ignored);
  }
  return folder;
}

Environment Launcher::cliChildEnv(const fs::path& program, const Variables& extra) const {
  auto environment = Environment::ofThisProcess();
  environment.unset("PELORA_INTERNAL_SECRET");
  environment.set("PATH", searchPathFor(program, environment.get("PATH")));
  environment.set("BUN_TMPDIR", folderForLibraries());
  for (const auto& [name, value] : extra) environment.set(name, value);
  return environment;
}

Environment Launcher::agentEnv(const fs::path& program, const Variables& extra) const {
  constexpr auto name = "GIT_CONFIG_PARAMETERS";  // what "git -c" sets
  auto environment = cliChildEnv(program, extra);
  auto settings = environment.get(name);
  for (const auto* setting : gitSettings) settings += fmt::format("{}'{}'", settings.empty() ? "" : " ", setting);
  environment.set(name, settings);
  orLog("stashes of agents", giveOwnStashes(environment, worktreesFolder(*bridge_.config())));
  // Else browser tests that fail show their report until somebody ends that.
  environment.set("PLAYWRIGHT_HTML_OPEN", "never");
  environment.set("TMUX", ",");  // no server's; without it, start-up files may put tmux in the shell's place
  environment.set("TMUX_TMPDIR", folderForLibraries());
  if (auto place = makeToolFolder(*bridge_.config())) {  // Gradle makes it anew
    environment.set("GRADLE_OPTS", fmt::format(R"({} "-Dorg.gradle.daemon.registry.base={}")",
                                               environment.get("GRADLE_OPTS"), place->path().native()));
  }
  return environment;
}

Launcher::Availability Launcher::cliDiag(const Context& context, std::string_view agent) {
  auto program = resolveCLILaunch(context, agent);
  if (program.empty()) return {false, whereItWasLookedFor(factsOf(agent).program)};
  bool isChosen = !chosenProgram(bridge_.device().devEnvironment(), agent).empty();
  return {true, isChosen ? "found on PATH" : "found at " + program.string()};
}

void Launcher::resetCLILaunchCache() {
  loginShell_.renew();
  std::lock_guard lock(mutex_);
  working_.clear();
}

}  // namespace pelora::agents

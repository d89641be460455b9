#include "agents/cli/launcher.h"

#include <algorithm>

#include "agents/access/agent_facts.h"
#include "base/product_settings.h"
#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "runtime/protocol/version_range.h"

namespace pelora::agents {

namespace {

// Newer versions first.
std::vector<fs::path> subfolders(const fs::path& folder) {
  std::error_code unreadable;
  std::vector<fs::path> found;
  for (const auto& entry : fs::directory_iterator(folder, unreadable)) {
    if (entry.is_directory(unreadable)) found.push_back(entry.path());
  }
  std::sort(found.begin(), found.end(), [](const fs::path& a, const fs::path& b) {
    auto order = runtime::compareManagedVersion(a.filename().string(), b.filename().string());
    return order == 0 ? a < b : order > 0;
  });
  return found;
}

// Where installers put programs, for a login shell that can't be asked.
std::string usualFolders() {
  auto home = product::homeFolder();
  std::vector<std::string> folders{"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin"};
  for (const auto* folder : {".local/bin", "bin", ".npm-global/bin", ".bun/bin", ".volta/bin", ".deno/bin",
                             ".claude/local", ".opencode/bin"}) {
    folders.push_back(home / folder);
  }
  for (const auto& version : subfolders(home / ".nvm/versions/node")) folders.push_back(version / "bin");
  return text::join(folders, ":");
}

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
  for (const auto& version : subfolders(folder / "active")) candidates.push_back(version / "opencode");
  for (const auto& candidate : candidates) {
    if (auto found = findProgram(candidate.string(), {})) return found;
  }
  return {};
}

std::string whereItWasLookedFor(const std::string& program) {
  constexpr std::size_t longest = 320;
  auto text = fmt::format(
      "{0} not found. The app's PATH is minimal when launched from the Dock, so it may miss Homebrew/npm installs. "
      "Checked /opt/homebrew/bin, /usr/local/bin, ~/.local/bin, ~/.npm-global/bin and your login shell ({1}). "
      "Install {0} and ensure it is on your login-shell PATH, then reopen the app.",
      program, userShell());
  return text.size() > longest ? std::string(text::cutBytes(text, longest)) + "..." : text;
}

}  // namespace

void refuseHiddenRepositories(Environment& environment) {
  constexpr auto name = "GIT_CONFIG_PARAMETERS";  // what "git -c" sets
  auto settings = environment.get(name);
  environment.set(name, settings + (settings.empty() ? "" : " ") + "'safe.bareRepository=explicit'");
}

std::string chosenProgram(const DevEnvironment& environment, std::string_view agent) {
  const auto path = factsOf(agent).chosenPath;
  return path ? text::trimmed(environment.*path) : "";
}

CLILaunchMode Launcher::resolveCLILaunch(const Context& context, std::string_view agent) {
  auto environment = bridge_.device().devEnvironment();
  auto chosen = chosenProgram(environment, agent);
  auto program = cliProgramName(agent);
  bool viaWSL = environment.target == "wsl";
  if (viaWSL && !chosen.empty()) return {true, viaWSL, {}, environment.distro, chosen};
  if (viaWSL || !chosen.empty()) return resolveChecked(context, program, environment, chosen);
  auto path = findOnHost(context, program);
  return path ? CLILaunchMode{.found = true, .hostPath = *path} : CLILaunchMode();
}

CLILaunchMode Launcher::resolveChecked(const Context& context, const std::string& program,
                                       const DevEnvironment& environment, const std::string& chosen) {
  CLILaunchMode mode{.found = true, .viaWSL = chosen.empty(), .distro = environment.distro, .binOverride = chosen};
  if (!mode.viaWSL && !findProgram(chosen, {})) return {};
  {
    std::lock_guard lock(mutex_);
    auto known = checked_.find(program);
    if (known != checked_.end() && known->second == environment) return mode;
  }
  if (!works(context, mode, program)) return {};
  std::lock_guard lock(mutex_);
  checked_.insert_or_assign(program, environment);
  return mode;
}

bool Launcher::works(const Context& context, const CLILaunchMode& mode, const std::string& program) const {
  if (mode.viaWSL) {
    auto look = wslLoginCommand(mode.distro, "command -v " + shellQuoted(program) + " >/dev/null 2>&1");
    return wslProbe(context, "which-" + program, look).has_value();
  }
  Command version{.program = mode.binOverride, .arguments = {"--version"}, .environment = cliChildEnv(mode)};
  return run(context.within(4s), version).succeeded().has_value();
}

std::optional<fs::path> Launcher::findOnHost(const Context& context, const std::string& program) {
  if (auto staged = program == "opencode" ? stagedOpenCode() : std::nullopt) return staged;
  auto look = [&] { return findProgram(program, cliChildEnv({}).get("PATH") + ":" + usualFolders()); };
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
  return factsOf(agent).isEngine ? resolveOpencodeBinary(context).has_value() : resolveCLILaunch(context, agent).found;
}

Command Launcher::newCLICommand(const Context& context, std::string_view agent,
                                const std::vector<std::string>& arguments, const Variables& extra) {
  awaitLoginShell(context);
  auto mode = resolveCLILaunch(context, agent);
  auto command = cliCommand(mode, agent, arguments);
  command.environment = cliChildEnv(mode, extra);
  refuseHiddenRepositories(*command.environment);
  return command;
}

std::string Launcher::folderForLibraries() const {
  auto folder = bridge_.config()->dataFolder() / "agent-libraries";
  orLog("libraries of agents", files::makeFolders(folder));
  // Nobody else removes them. Those in use stay in memory.
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(folder, ignored)) {
    auto unpacked = entry.last_write_time(ignored);
    if (!ignored && fs::file_time_type::clock::now() - unpacked > 10min) fs::remove(entry.path(), ignored);
  }
  return folder;
}

Environment Launcher::cliChildEnv(const CLILaunchMode& mode, const Variables& extra) const {
  auto environment = Environment::ofThisProcess();
  environment.unset("PELORA_INTERNAL_SECRET");
  // Programs of Node.js need the one that they were installed with.
  auto path = environment.get("PATH"), beside = fs::path(mode.viaWSL ? "" : mode.program()).parent_path().string();
  bool isMissing = beside.starts_with('/') && !text::isOneOf(beside, text::split(path, ":"));
  if (isMissing) environment.set("PATH", beside + ":" + path);
  if (!mode.viaWSL) environment.set("BUN_TMPDIR", folderForLibraries());
  std::vector<std::string> names;
  for (const auto& [name, value] : extra) {
    environment.set(name, value);
    names.push_back(name);
  }
  if (!mode.viaWSL || extra.empty()) return environment;
  // WSL passes on only what this one names.
  auto passed = text::trimmed(environment.get("WSLENV"));
  environment.set("WSLENV", (passed.empty() ? "" : passed + ":") + text::join(names, ":"));
  return environment;
}

Launcher::Availability Launcher::cliDiag(const Context& context, std::string_view agent) {
  auto mode = resolveCLILaunch(context, agent);
  if (!mode.found) return {false, whereItWasLookedFor(cliProgramName(agent))};
  if (mode.viaWSL) return {true, "found in WSL"};
  return {true, mode.hostPath.empty() ? "found on PATH" : "found at " + mode.hostPath};
}

void Launcher::resetCLILaunchCache() {
  loginShell_.renew();
  std::lock_guard lock(mutex_);
  checked_.clear();
}

Result<std::string> wslProbe(const Context& context, std::string_view label, Command command) {
  constexpr std::size_t longestLogged = 300;
  command.oneOutput = true;
  auto finished = run(context.within(8s), command);
  auto output = text::trimmed(finished.output);
  auto succeeded = finished.succeeded();
  if (succeeded) return output;
  auto said = sanitizeManagedDiagnostic(output);  // it may have begun to show a credential
  auto logged = std::string(text::cutBytes(said, longestLogged)) + (said.size() > longestLogged ? "..." : "");
  logLine(fmt::format("[code-agent] wsl probe {} failed: {} | output: {}", text::quote(label), succeeded.error().text(),
                      text::quote(logged)));
  return fail(succeeded.error());
}

}  // namespace pelora::agents

#include "agents/providers/provider_login.h"

#include "base/text.h"

namespace pelora::agents {

namespace {

std::string loginLine(const ManagedExecutable& agent, const fs::path& folder) {
  const auto& mode = agent.mode;
  auto words = cliWords(mode, agent.cli, factsOf(agent.cli).loginArguments);
  std::string line = "cd " + shellQuoted(folder.string()) + "; env";
  if (mode.viaWSL) {
    auto command = wslProgramCommand(mode.distro, words, agent.variables);
    words = {command.program};
    words.insert(words.end(), command.arguments.begin(), command.arguments.end());
  } else {
    for (const auto& [name, value] : agent.variables) line += " " + shellQuoted(name + "=" + value);
  }
  for (const auto& word : words) line += " " + shellQuoted(word);
  return line;
}

Result<Command> terminalWindow(const std::string& searchPath, const std::string& line) {
  if (findProgram("osascript", searchPath)) {
    auto script = "tell application \"Terminal\" to do script " + text::quote(line);
    return Command{.program = "osascript", .arguments = {"-e", script}};
  }
  constexpr auto terminal = "x-terminal-emulator";
  if (!findProgram(terminal, searchPath)) {
    return fail(errors::notFound, "no terminal program was found to open a window; install one that provides {}",
                terminal);
  }
  // On its own, so that the window outlives the bridge.
  return Command{.program = "setsid",
                 .arguments = {"--fork", terminal, "-e", "sh", "-c", line + "; exec \"${SHELL:-sh}\""}};
}

}  // namespace

Result<> openTerminalWindow(Bridge& bridge, const Environment& environment, const std::string& line) {
  auto command = TRY(terminalWindow(environment.get("PATH"), line));
  command.environment = environment;
  std::shared_ptr<Child> opening = TRY(Child::start(command, {}));
  // The system may first ask the user whether the bridge may do that.
  return bridge.tasks().start("terminal", [opening](const Context& context) { (void)opening->wait(context); });
}

Result<> openManagedProviderLogin(const Launcher& launcher, const ManagedExecutable& agent, const fs::path& folder) {
  auto line = loginLine(agent, folder);
  auto opened = openTerminalWindow(launcher.bridge(), launcher.cliChildEnv(agent.mode), line);
  if (opened || !opened.error().is(errors::notFound)) return opened;
  return fail(errors::notFound, "{}, or run this yourself: {}", opened.error().text(), line);
}

}  // namespace pelora::agents

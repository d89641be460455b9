#include "agents/cli/cli_launch.h"

#include "agents/access/agent_facts.h"
#include "base/text.h"
#include "bridge/bundled_tools.h"

namespace pelora::agents {

std::string cliProgramName(std::string_view agent) { return factsOf(agent).program; }

std::string cliNotFoundMessage(std::string_view agent) {
  return cliProgramName(agent) + " CLI not found on PATH or in WSL. Install it and ensure it is signed in.";
}

std::string cliExecutablePath(const CLILaunchMode& mode, const std::string& path) {
  return mode.viaWSL ? pathInWSL(path) : path;
}

Command wslLoginCommand(const std::string& distro, const std::string& line) {
  Command command{.program = "wsl.exe"};
  if (!text::isBlank(distro)) command.arguments = {"-d", distro};
  for (const auto& argument :
       {std::string("--"), std::string("bash"), std::string("-lc"), wslToolsShellPrefix() + line})
    command.arguments.push_back(argument);
  return command;
}

Command wslProgramCommand(const std::string& distro, const std::vector<std::string>& words, const Variables& variables,
                          const std::string& folder) {
  std::string line;
  if (!text::isBlank(folder)) line = "cd -- " + shellQuoted(pathInWSL(folder)) + " && ";
  line += "exec";  // in the place of the login shell
  if (!variables.empty()) line += " env";
  for (const auto& [name, value] : variables) line += " " + shellQuoted(name + "=" + pathInWSL(value));
  for (const auto& word : words) line += " " + shellQuoted(word);
  return wslLoginCommand(distro, line);
}

std::vector<std::string> cliWords(const CLILaunchMode& mode, std::string_view agent,
                                  const std::vector<std::string>& arguments) {
  std::vector<std::string> words{mode.program().empty() ? cliProgramName(agent) : mode.program()};
  words.insert(words.end(), arguments.begin(), arguments.end());
  return words;
}

Command cliCommand(const CLILaunchMode& mode, std::string_view agent, const std::vector<std::string>& arguments) {
  auto words = cliWords(mode, agent, arguments);
  if (mode.viaWSL) return wslProgramCommand(mode.distro, words);
  return {.program = words.front(), .arguments = arguments};
}

std::string userShell() {
  auto shell = text::trimmed(environmentVariable("SHELL"));
  return shell.empty() ? "/bin/sh" : shell;
}

Command terminalShellCommand(const CLILaunchMode& mode) {
  if (!mode.viaWSL) {
    auto shell = text::trimmed(environmentVariable("SHELL"));
    return {.program = shell.empty() ? "/bin/bash" : shell, .arguments = {"-il"}};
  }
  Command command{.program = "wsl.exe"};
  if (!text::isBlank(mode.distro)) command.arguments = {"-d", mode.distro};
  return command;
}

}  // namespace pelora::agents

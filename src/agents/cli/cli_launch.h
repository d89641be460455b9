#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "base/shell_command.h"

// How the programs of the user's agents are started. An agent is called as in its AgentFacts; any other name means
// claude.
namespace pelora::agents {

struct CLILaunchMode {
  bool found = false;       // else all others are empty
  bool viaWSL = false;      // within a Linux subsystem, by way of wsl.exe
  std::string hostPath;     // where the program was found on this system
  std::string distro;       // the subsystem's name; empty: the usual one
  std::string binOverride;  // the program that the user has named, on this system or within the subsystem

  // The program on this system; empty for one that isn't there.
  const std::string& program() const { return binOverride.empty() ? hostPath : binOverride; }
};

std::string cliProgramName(std::string_view agent);  // "cursor-agent"

std::string cliNotFoundMessage(std::string_view agent);

// A path of this system as the agent's program knows it: by way of WSL "C:\work" is "/mnt/c/work".
std::string cliExecutablePath(const CLILaunchMode& mode, const std::string& path);

// Runs a command line in a login shell of a Linux subsystem.
Command wslLoginCommand(const std::string& distro, const std::string& line);

// Runs a program there, given as words, with these variables and in this folder of Windows.
Command wslProgramCommand(const std::string& distro, const std::vector<std::string>& words,
                          const Variables& variables = {}, const std::string& folder = {});

// The agent's program with these arguments behind it. One that wasn't found is left to the search path.
std::vector<std::string> cliWords(const CLILaunchMode& mode, std::string_view agent,
                                  const std::vector<std::string>& arguments);
Command cliCommand(const CLILaunchMode& mode, std::string_view agent, const std::vector<std::string>& arguments);

std::string userShell();

// The shell that a terminal opens for somebody who works with the agent by hand.
Command terminalShellCommand(const CLILaunchMode& mode);

}  // namespace pelora::agents

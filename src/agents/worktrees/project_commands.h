#pragma once

#include <string>
#include <string_view>

#include "agents/run_record.h"
#include "base/context.h"
#include "base/files.h"

// The commands that build and test a project.
namespace pelora::agents {

struct DetectedCommands {  // empty: the workspace has no such gate
  std::string testCmd, buildCmd;
  bool isGuess = false;  // usual for such projects, but this one may need others
};
DetectedCommands detectBuildTestCommands(const fs::path& workspace);

// Fills in detected commands where none was asked for. Two that are guessed share a folder, so one of them is no use
// beside a command of the user's.
void pinVerificationCommands(BuildRecord& build, const DetectedCommands& detected);

std::string_view detectNodePM(const fs::path& workspace);  // "pnpm", "yarn" or "npm"

struct ShellOutcome {
  std::string output;  // both outputs, in the order written; legible
  bool ok = true;
};

// Runs a shell command, and ends all processes that it has started. An empty one succeeds. Tests run as on a server,
// but builds don't: there, some take a warning for an error. Some test runners wait for changes even there, and some
// browsers for ever: a command that prints nothing for too long is ended.
ShellOutcome runShellCommand(const Context& context, const fs::path& folder, std::string_view line, bool isTest = false,
                             Duration longestSilence = 1h);

// For a command of a build with so much time left.
Duration longestSilenceOf(std::string_view command, Duration left);

std::string tailLines(std::string_view text, std::size_t most);

// Its last lines, with the first failure behind them if that stands above: TAP, Go and CTest print one where it
// happens, and go on for long. People and models are shown an end of this.
std::string summaryOf(const ShellOutcome& outcome);

// Cuts endless lines, and reads those that aren't in UTF-8 as Japanese or Latin-1.
std::string legible(std::string_view text);

}  // namespace pelora::agents

#pragma once

#include <string>
#include <string_view>

#include "agents/worktrees/run_record.h"
#include "base/context.h"
#include "base/files.h"

// The commands with which a workspace is built and tested.
namespace pelora::agents {

struct DetectedCommands {  // empty: the workspace has no such gate
  std::string testCmd, buildCmd;
};
DetectedCommands detectBuildTestCommands(const fs::path& workspace);

// Those that were asked for stay, the others are as detected; the run gets both.
void pinVerificationCommands(DetectedCommands& asked, const DetectedCommands& detected, RunRecord& run);

std::string_view detectNodePM(const fs::path& workspace);  // "pnpm", "yarn" or "npm"

struct ShellOutcome {
  std::string output;  // both outputs, in the order written; legible
  bool ok = true;
};

// Runs a command line to its end, and ends all that it has started. A blank one has succeeded.
ShellOutcome runShellCommand(const Context& context, const fs::path& folder, std::string_view line);

std::string tailLines(std::string_view text, std::size_t most);

// For people and models to read: programs also print lines without end, and bytes that are no text.
std::string legible(std::string_view text);

}  // namespace pelora::agents

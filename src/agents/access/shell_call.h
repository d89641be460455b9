#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/shell_command.h"

namespace pelora::agents {

// One program that a shell line runs.
struct ShellStep {
  std::string text;  // "git push origin" for `env A=1 /usr/bin/git -C folder 'push' origin`
  std::string program;
  std::vector<ShellWord> arguments;
  std::string folder;    // in which it runs
  bool isKnown = false;  // what it does is all in ShellCall, or forbidden by a pattern for its text
  bool isBuild = false;  // or a test or check: it runs what the project brings
  bool isReadOnly = false;
};

// What it does to places outside the worktree, or to what all worktrees share.
enum class OutsideChange { none, write, remove };

// What a shell line does, as far as its text tells. It catches the slips of honest agents; whoever wants to hide
// something can. Sandboxes are the walls.
//
// The line is read as a shell would (base/shell_command.h). Each program does with the files that it names what the
// table says (known_commands.h), and these lie where folders and variables lead by then (shell_state.h). Whatever isn't
// known is asked about.
struct ShellCall {
  std::vector<ShellStep> steps;
  bool isClear = true;          // false: it may run programs that aren't in `steps`
  bool readsInput = false;      // an unknown program is told by other commands what to do
  bool network = false;         // it reaches out
  bool touchesSecrets = false;  // keys or sign-ins
  bool touchesOutside = false;  // places outside the worktree
  OutsideChange changesOutside = OutsideChange::none;
  std::string surroundings;  // folders and variables that decide what its programs do: "cd infra A=b"
  std::string output;        // the files that it writes to: " > a.txt"
};

// `folder` is where the line runs, if not at the top of the worktree.
ShellCall readShellCall(std::string_view line, std::string_view worktreeDir, std::string_view folder = {});

}  // namespace pelora::agents

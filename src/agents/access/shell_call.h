#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::agents {

// One program that a shell line runs.
struct ShellStep {
  std::string text;      // "git push origin" for `env A=1 /usr/bin/git -C folder 'push' origin`
  bool isKnown = false;  // what it does is all in ShellCall, or forbidden by a pattern for its text
  bool isReadOnly = false;
  bool isBuild = false;    // or a test or check: it runs what the project brings
  bool isOneTask = false;  // people who allow it don't allow all that the program does there
  std::string signature;   // what similar calls have in common: "gh pr view"
};

// What it does to places outside the worktree, or to what all worktrees share.
enum class OutsideChange { none, write, remove };

// What a shell line does, as far as its text tells. It catches the slips of honest agents; whoever wants to hide
// something can. Sandboxes are the walls.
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

#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/path_scope.h"
#include "base/shell_command.h"

namespace pelora::agents {

// Much of what commands write are names for others: behind "xargs" and "read", by "find -exec" and "$(…)". Which ones
// isn't known, but where their files lie. One name stands for them all, as a shell would write it: "~/app/*" for what
// "ls ~/app" writes, or one of these.
inline constexpr auto inWorktree = "*", anywhere = "`";

// The folder and variables of a shell at some point of a line, and so the places for which its words stand.
struct ShellState {
  std::string_view worktree;
  std::map<std::string, std::string> variables = {};  // "{}" and "@" are names that the line gets from others
  std::map<std::string, std::string> scripts = {};    // what those in the words of the command write: "$(ls)"
  std::string written = anywhere;                     // what the last command has written
  std::string input = anywhere;                       // what this one reads
  std::string document = {};                          // the text that it reads in the line itself, also by a pipe
  bool isPiped = false;                               // it reads what the one before it writes

  void assign(const std::string& variable);  // "A=1"

  // With the values of its first variables and scripts, as far as these are known.
  std::string expanded(std::string text) const;
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;

  // Whether keys or sign-ins are read there, or somewhere below if all of it is. Folders of the worktree may have any
  // name.
  bool isSecret(const ShellWord& place, bool isWhole = false) const;
};

}  // namespace pelora::agents

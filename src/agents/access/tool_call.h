#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/path_scope.h"
#include "agents/access/shell_call.h"
#include "base/json.h"

namespace pelora::agents {

using ToolInput = std::map<std::string, json::Raw>;  // a tool's arguments by their names

// For agents, whose editing tools take all files for UTF-8.
inline constexpr auto howToKeepLetters =
    "Editing tools damage files that aren't in UTF-8. Change those in their own encoding, by a command that keeps all "
    "other bytes, such as LC_ALL=C sed -i, with iconv before and after it for UTF-16.";

// What the rules need to know of a tool's call.
struct PermissionSignals {
  std::string tool;
  std::string command;        // of the shell tool: "npm test" for "bash -lc 'npm test'"
  std::string folder;         // where it runs, if not where the agent has begun
  ShellCall shell;            // what that does
  std::string subject;        // of another tool: the files or the address that it is for, or all its arguments
  bool isIncomplete = false;  // a part of the call is missing here
  std::vector<PathScope> pathScopes;
  bool network = false;
  std::int64_t writeSize = 0;  // bytes
  bool losesLetters = false;   // an editing tool is to change a file that isn't in UTF-8
  bool leavesSandbox = false;  // the agent's own: what it has just written gets the user's rights

  bool isShell() const;
  PathScope primaryScope() const;  // the most delicate of all
};

// `folder` is where the agent has begun, if not at the top of the worktree. Arguments that are missing or of another
// type only leave signals empty.
PermissionSignals deriveSignals(const std::string& tool, const ToolInput& input, std::string_view worktreeDir,
                                std::string_view folder = {});

// What similar calls have in common, which the user can allow together for a session: "Bash:npm:inside-worktree". Empty
// for a call that must be asked about each time. With `alone` only the very same call is similar.
std::string sessionSignature(const PermissionSignals& signals, bool alone = false);

}  // namespace pelora::agents

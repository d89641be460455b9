#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/path_scope.h"
#include "agents/access/permission_terms.h"
#include "agents/access/shell_call.h"

namespace pelora::agents {

// What a call of a tool comes down to, as far as rules look at it.
struct PermissionSignals {
  std::string tool;
  std::string command;        // of the shell tool: what runs in the end, without a shell around it
  std::string folder;         // where it runs, if not at the top of the worktree
  ShellCall shell;            // what that does
  std::string subject;        // of another tool: the files or the address that it is for, or all its arguments
  bool isIncomplete = false;  // more would happen than is known here
  std::vector<PathScope> pathScopes;
  bool network = false;
  std::int64_t writeSize = 0;  // bytes
  bool leavesSandbox = false;  // the agent's own, which would hold what it has just written

  bool isShell() const;
  PathScope primaryScope() const;  // the most delicate of all
};

// Arguments that are missing or of another type only leave signals empty.
PermissionSignals deriveSignals(const std::string& tool, const ToolInput& input, std::string_view worktreeDir);

// What calls have in common that are allowed together for a session: "Bash:npm:inside-worktree". Empty for a call that
// the user must see each time. A command line of several commands is only like itself, and so is, when `alone`, any
// call.
std::string sessionSignature(const PermissionSignals& signals, bool alone = false);

}  // namespace pelora::agents

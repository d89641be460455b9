#pragma once

#include "shell/pages/call.h"

namespace pelora::shell {

// Whether the user's coding agents can be run, and making the bridge known to them as an MCP server.
Commands agentCommands();

// "C:\Tools\x.exe" as a program within a Linux subsystem finds it: "/mnt/c/Tools/x.exe".
Result<std::string> windowsPathToWSL(const std::string& path);

}  // namespace pelora::shell

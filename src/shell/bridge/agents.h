#pragma once

#include <string>

#include "base/kept_answer.h"
#include "shell/pages/call.h"

namespace pelora::shell {

struct AgentCLI {
  std::string program, name, missing;  // missing: what to tell when it can't be run
};
extern const AgentCLI codexCLI, claudeCLI;

// One of the user's coding agents: whether it can be run, and making the bridge known to it as an MCP
// server.
class AgentRegistration {
 public:
  explicit AgentRegistration(const AgentCLI& agent);

  Commands commands();  // codex_detect, codex_wire_up

 private:
  Result<std::string> detect(const Call& call);
  Result<std::string> wireUp(const Call& call);
  Result<std::string> registerOnHost(const Context& context, const std::string& bridgePath);
  Result<std::string> registerInWSL(const Context& context, const std::string& bridgePath);

  const AgentCLI& agent_;
  KeptAnswer<bool> isOnPath_;  // to start it takes a while
};

// "C:\Tools\x.exe" as a program within a Linux subsystem finds it: "/mnt/c/Tools/x.exe".
Result<std::string> windowsPathToWSL(const std::string& path);

}  // namespace pelora::shell

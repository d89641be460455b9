#pragma once

#include <string>

#include "base/kept_answer.h"
#include "base/process.h"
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

  // As the user's terminal starts it, whose variables this program lacks when it was opened from a menu. Others that
  // this program starts don't get them.
  Command program(const Context& context);

  const AgentCLI& agent_;
  KeptAnswer<Variables> ofShell_;  // that may be slow, or hang
  KeptAnswer<bool> isOnPath_;      // to start it takes a while
};

}  // namespace pelora::shell

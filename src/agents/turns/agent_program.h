#pragma once

#include <functional>
#include <optional>

#include "agents/access/model_gateway.h"
#include "agents/adapters/coding_agent.h"
#include "agents/cli/launcher.h"
#include "agents/turns/agent_listener.h"
#include "bridge/process_context.h"

namespace pelora::agents {

// A turn that is done by an agent's program.
struct ProgramCall {
  CLITurn turn;     // with the user's own key, which the program doesn't get, and without `tools`
  fs::path folder;  // the agent's working folder
  Variables variables = {};
  std::optional<MCPProcessContext> tools = {};  // for the bridge as its tool server; without it there is none
};

// Prepares tools and model service, tells the agent the skills that it lacks, and runs the program to its end. Fails as
// the program does, or with notBegun when it couldn't be started.
Result<> callAgentProgram(Launcher& launcher, ModelGateway& gateway, ProgramCall& call, AgentListener& listener);

// The program without these preparations.
struct AgentProgram {
  using Lines = std::function<void(std::string_view line)>;

  std::string agent;
  fs::path folder;
  CLIInvocation invocation;
  Variables variables;        // beside those of the invocation
  std::string key = {};       // of its model service: it is cut out of the output
  Lines output, errorOutput;  // each on a thread of its own; may be left out

  // Called after all lines that could be read at once. Handing them on together is faster than one by one.
  std::function<void()> caughtUp = {};
};

// Fails as the program does: "exit status 1". It is ended with the context. All processes that it has started are ended
// as well. Lines of more than 1 MiB are left out.
Result<> runAgentProgram(Launcher& launcher, const Context& context, const AgentProgram& program);

}  // namespace pelora::agents
